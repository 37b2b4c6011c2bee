/** A skill's main file: front matter of keys and values, then the instructions. */

export const SKILL_MD = 'SKILL.md';

export interface SkillMdParts {
  name: string;
  description: string;
  body: string;
  /** Every further key of the front matter, with its lines as they stand: a value can be a list or nested. */
  attrs: Record<string, string>;
}

const FENCE = /^---[ \t]*$/;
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
  const { name, description, ...attrs } = linesByKey(lines.slice(1, end));
  return {
    name: readValue(name),
    description: readValue(description),
    body: withoutLeadingLines(lines.slice(end + 1).join('\n')),
    attrs,
  };
}

/** A key owns all lines up to the next one. Of a key that comes again, the last counts. */
function linesByKey(lines: readonly string[]): Record<string, string> {
  const byKey = new Map<string, string>();
  let current = '';
  for (const line of lines) {
    const [, key] = KEY_AND_VALUE.exec(line) ?? [];
    if (key) byKey.set(key, line);
    else if (current) byKey.set(current, `${byKey.get(current)}\n${line}`);
    current = key ?? current;
  }
  return Object.fromEntries([...byKey].map(([key, text]) => [key, text.trimEnd()]));
}

/** Indented lines continue a value. */
function readValue(text = ''): string {
  const [first = '', ...others] = text.split('\n');
  const end = others.findIndex((line) => /^\S/.test(line));
  const further = (end < 0 ? others : others.slice(0, end)).map((line) => line.trim());
  const value = (KEY_AND_VALUE.exec(first)?.[2] ?? '').trim();
  if (value.startsWith('|') && BLOCK_INDICATOR.test(value)) return further.join('\n').trim();
  const isFolded = BLOCK_INDICATOR.test(value);
  const joined = [isFolded ? '' : value, ...further].filter(Boolean).join(' ');
  return isFolded ? joined.replace(/\s{2,}/g, ' ') : unquote(joined).trim();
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
  const instructions = withoutLeadingLines(withLineFeeds(body)).trimEnd();
  return [
    '---',
    `name: ${quote(name)}`,
    `description: ${quote(description)}`,
    ...Object.values(attrs),
    '---',
    instructions && `${instructions}\n`,
  ].join('\n');
}
