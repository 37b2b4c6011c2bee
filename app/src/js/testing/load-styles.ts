import { el } from '../ui/dom.ts';

/** The page's styles with their fonts: one that arrives during a test moves its text by a pixel. */
export async function loadStyles(): Promise<void> {
  const href = new URL('../../css/index.css', import.meta.url).href;
  await new Promise((load) => document.head.append(el('link', { rel: 'stylesheet', href, on: { load } })));
  await Promise.all([...document.fonts].map((font) => font.load()));
}
