/** A skill's main file: front matter of plain keys and values, then the instructions. */

export const SKILL_MD = 'SKILL.md';

export interface SkillMdParts {
  name: string;
  description: string;
  body: string;
  /** Every key of the front matter, `name` and `description` included. */
  attrs: Record<string, string>;
}

const FENCE = /^---[ \t]*$/;
const KEY = /^[\w-]+$/;
const KEY_AND_VALUE = /^([\w-]+)[ \t]*:(.*)$/s;
const BLOCK_INDICATOR = /^[>|]-?$/;

/** What a YAML reader would take for something other than this text. */
const NEEDS_QUOTES = [
  /^$/,
  /^[\s"'#&*!|>%@`[\]{},-]/,
  /[:#]/,
  /\s$/,
  /^(true|false|null|yes|no|~)$/i,
  /^[\d.+-]+$/,
];

export function withLineFeeds(text: string): string {
  return text.replace(/\r\n?/g, '\n');
}

const withoutLeadingLines = (text: string) => text.replace(/^\n+/, '');

export function parseFrontmatter(source: string): SkillMdParts {
  const text = withLineFeeds(source.replace(/^\uFEFF/, ''));
  const lines = text.split('\n');
  const end = FENCE.test(lines[0] ?? '') ? lines.findIndex((line, at) => at > 1 && FENCE.test(line)) : -1;
  if (end < 0) return { name: '', description: '', body: withoutLeadingLines(text), attrs: {} };
  const attrs = readAttributes(lines.slice(1, end));
  return {
    name: attrs.name?.trim() ?? '',
    description: attrs.description?.trim() ?? '',
    body: withoutLeadingLines(lines.slice(end + 1).join('\n')),
    attrs,
  };
}

function readAttributes(lines: readonly string[]): Record<string, string> {
  const attrs = new Map<string, string>();
  lines.forEach((line, at) => {
    const [, key, rest = ''] = KEY_AND_VALUE.exec(line) ?? [];
    if (!key) return;
    const value = rest.trim();
    attrs.set(key, BLOCK_INDICATOR.test(value) ? readBlock(value, lines, at + 1) : unquote(value));
  });
  return Object.fromEntries(attrs);
}

function readBlock(indicator: string, lines: readonly string[], start: number): string {
  let end = start;
  while (end < lines.length && !/^\S/.test(lines[end] ?? '')) end += 1;
  const taken = lines.slice(start, end).map((line) => line.trim());
  if (indicator.startsWith('|')) return taken.join('\n').trimEnd();
  return taken
    .join(' ')
    .replace(/\s{2,}/g, ' ')
    .trim();
}

function unquote(value: string): string {
  if (value.length < 2 || value[0] !== value.at(-1)) return value;
  const inner = value.slice(1, -1);
  if (value[0] === '"') return inner.replaceAll('\\"', '"').replaceAll('\\\\', '\\');
  return value[0] === "'" ? inner.replaceAll("''", "'") : value;
}

function quote(value: string): string {
  const lines = withLineFeeds(value).split('\n');
  // Indented, none of its lines can pass for a key or for the end of the front matter.
  if (lines.length > 1) return ['|-', ...lines.map((line) => line && `  ${line}`)].join('\n');
  if (!NEEDS_QUOTES.some((pattern) => pattern.test(value))) return value;
  return `"${value.replaceAll('\\', '\\\\').replaceAll('"', '\\"')}"`;
}

export function emitSkillMd(
  parts: Pick<SkillMdParts, 'name' | 'description'> & Partial<SkillMdParts>,
): string {
  const { name, description, body = '', attrs = {} } = parts;
  const further = Object.entries(attrs).filter(
    ([key]) => key !== 'name' && key !== 'description' && KEY.test(key),
  );
  const instructions = withoutLeadingLines(withLineFeeds(body)).trimEnd();
  return [
    '---',
    `name: ${quote(name)}`,
    `description: ${quote(description)}`,
    ...further.map(([key, value]) => `${key}: ${quote(value)}`),
    '---',
    instructions && `${instructions}\n`,
  ].join('\n');
}
