export const COMMIT = 'c0ffee'.padEnd(40, '0');

/** One repository under every name. Its files may be changed between requests. */
export function createTestGitHub(files: Record<string, string>) {
  const requests: string[] = [];
  const fetchImpl: typeof fetch = async (url) => {
    const { pathname } = new URL(String(url));
    requests.push(pathname);
    if (pathname.includes('/commits/')) return new Response(`${COMMIT}\n`);
    if (pathname.includes('/git/trees/')) {
      const tree = Object.entries(files).map(([path, text]) => ({ path, type: 'blob', size: text.length }));
      return Response.json({ tree, truncated: false });
    }
    const text = files[decodeURIComponent(pathname.split(`/${COMMIT}/`)[1] ?? '')];
    return new Response(text, { status: text === undefined ? 404 : 200 });
  };
  return { files, requests, fetchImpl };
}
