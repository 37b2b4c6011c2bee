/*
 * Pins down how skills are parsed, written, named, limited and validated. Front matter is tested
 * in both directions, so that a value written by emitSkillMd comes back unchanged from
 * parseFrontmatter. The normalizing functions are fed oversized, repeated and malformed input to
 * show what is kept, what is dropped and what makes the whole entry null. Limits appear as plain
 * numbers, so a change to LIMITS has to be followed here.
 */
import { expect, test } from 'vitest';
import { slugsOf, testSkill } from '../testing/sample-skills.ts';
import { formatBytes } from './limits.ts';
import {
  cleanReferencePath,
  normalizeDoc,
  normalizeSkill,
  normalizeSource,
  slugify,
} from './skill-format.ts';
import { emitSkillMd, parseFrontmatter } from './skill-md.ts';
import { validateSkill } from './validate-skill.ts';

// Columns are the text, its description and its body. Two fences with nothing between them are
// ordinary text, but a blank line between them makes an empty front matter. A byte order mark,
// blanks after a fence and a lone carriage return are accepted; four dashes don't close the block,
// and the later of two descriptions wins. Folded and continued lines are joined by spaces, while a
// marker such as |+ and a lone quote stay as plain text.
test.each([
  ['---\n---\nbody', '', '---\n---\nbody'],
  ['---\n\n---\n\nbody', '', 'body'],
  ['\uFEFF--- \r\ndescription: 1\r----\r\ndescription: 2\r\n---\t', '2', ''],
  ['---\ndescription: >-\n  one\n\n   two\nb: 1\n---\n', 'one two', ''],
  ['---\ndescription: |\n  x: 1\n    y\n\nb: 1\n---\n', 'x: 1\ny', ''],
  ['---\ndescription: |+\n---\n', '|+', ''],
  [
    '---\ndescription: Use it for all\n  work on: menus.\n\n  Always.\nb: 1\n---\n',
    'Use it for all work on: menus. Always.',
    '',
  ],
  ['---\ndescription:\n  "Use it\n  always"\n# more\n---\n', 'Use it always', ''],
  ["---\ndescription : 'it''s'\n# b: 1\n- c: 2\n---\nbody", "it's", 'body'],
  ['---\ndescription: "\n---\n', '"', ''],
])('the front matter of %j describes %j', (text, description, body) => {
  expect(parseFrontmatter(text)).toMatchObject({ description, body });
});

// Quotes go around values that YAML would read as something else: a mapping, a boolean, a number,
// a block marker or a quoted text. Several lines become an indented block, so a --- inside the
// value can't end the front matter.
test.each([
  ['plain words', 'plain words'],
  ['a: b', '"a: b"'],
  ['TRUE', '"TRUE"'],
  ['1.5', '"1.5"'],
  ['|', '"|"'],
  ['"C:\\" \\', '"\\"C:\\\\\\" \\\\"'],
  ['one\n\n---\nname: other', '|-\n  one\n\n  ---\n  name: other'],
])('the value %j is written as %j and read back whole', (value, written) => {
  // The body is trimmed and ends in exactly one line break.
  const text = emitSkillMd({ name: 'n', description: value, body: '\nBody \n' });
  expect(text).toBe(`---\nname: n\ndescription: ${written}\n---\nBody\n`);
  expect(parseFrontmatter(text)).toMatchObject({ name: 'n', description: value });
});

test('keys that we don’t know keep their lines', () => {
  // List items without indentation, a comment, a blank line and inner quotes are all in here,
  // because the text must come back character for character.
  const further =
    'allowed-tools:\n- Read\n- "Write"\nmetadata:\n  author: me # or you\n\n  tags: [a, "b"]\nlicense: MIT';
  const text = `---\nname: n\ndescription: d\n${further}\n---\nBody\n`;
  expect(testSkill('n', text, { description: 'd' }).files['SKILL.md']).toBe(text);
});

test('a name of any script makes a slug of its own, the same each time, and a stored slug stays', () => {
  // Seven names give five slugs: the first two differ only in case and a trailing space, and the
  // two forms of Café differ only in how the accent is encoded.
  const slugs = ['Правила', 'правила ', 'Правило', 'Café', 'Cafe\u0301', '規則 2', 'Plain & simple'].map(
    (name) => testSkill(name).slug,
  );
  // The eight hex digits are masked. They follow where the slug lost letters of the name, with
  // "skill" in front if nothing was left; "Plain & simple" loses only a sign and needs none.
  expect(slugs.map((slug) => slug.replace(/[0-9a-f]{8}$/, '#'))).toEqual([
    'skill-#',
    'skill-#',
    'skill-#',
    'caf-#',
    'caf-#',
    '2-#',
    'plain-simple',
  ]);
  expect(new Set(slugs).size).toBe(5);
  expect(testSkill('Café', 'Body', { slug: 'caf' }).slug).toBe('caf');
});

test('slugs and sizes', () => {
  // The last name would give 65 characters: 63 letters, a hyphen and b. The shortened slug must
  // not end in the hyphen.
  expect([' Café -- UI! ', 'Правила', `${'a'.repeat(63)} b`].map(slugify)).toEqual([
    'caf-ui',
    '',
    'a'.repeat(63),
  ]);
  // 1280 / 1024 is 1.25, shown with one decimal as 1.3. From 10 KB on there are no decimals, so
  // 10,752 / 1024 = 10.5 becomes 11.
  expect([1023, 1280, 10_752, 2 ** 20].map(formatBytes)).toEqual(['1023 B', '1.3 KB', '11 KB', '1.0 MB']);
});

test.each([
  '../x.md',
  'notes.txt',
  'references/SKILL.md',
  './SKILL.md',
  '.hidden.md',
  `${'a'.repeat(101)}.md`,
])('a skill holds no %s', (path) => expect(cleanReferencePath(path)).toBeNull());

// The first two paths clean to the same name, so one file is left. Six files are sorted by name
// and cut to five. In the last row 40,000 + 30,000 exceeds 65,536, and c.md is dropped as well
// although it would fit: keeping stops at the first file that is too much.
test.each([
  [{ 'a\\b\\guide.md': 1, 'references/Guide.MD': 1 }, ['guide.md']],
  [
    { 'f.md': 1, 'e.md': 1, 'd.md': 1, 'c.md': 1, 'b.md': 1, 'a.md': 1 },
    ['a.md', 'b.md', 'c.md', 'd.md', 'e.md'],
  ],
  [{ 'a.md': 40_000, 'b.md': 30_000, 'c.md': 1000 }, ['a.md']],
])('of the references %j it keeps %j', (sizes, kept) => {
  const files = Object.fromEntries(Object.entries(sizes).map(([path, size]) => [path, 'x'.repeat(size)]));
  expect(Object.keys(testSkill('n', 'Body', { files }).files)).toEqual([
    'SKILL.md',
    ...kept.map((name) => `references/${name}`),
  ]);
});

test('the main file is measured as it is written, in bytes', () => {
  // What is left of 32 KB after the front matter and the closing line break that are written
  // around the body.
  const room = 32_768 - '---\nname: n\ndescription: ""\n---\n\n'.length;
  const read = (body: string) => normalizeSkill({ name: 'n', files: { 'SKILL.md': body } });
  expect(read('x'.repeat(room))).not.toBeNull();
  // As many characters as before, but é takes two bytes in UTF-8, which makes the file one byte
  // too long.
  expect(read(`${'x'.repeat(room - 1)}é`)).toBeNull();
});

test('a skill that is read again stays the same', () => {
  // The given name wins over the one in the text. Cut to 64 characters it would end in a space, so
  // 63 are left.
  const skill = testSkill(
    `${'n'.repeat(63)} and more`,
    '---\nname: old\nlicense: |\n  one\n  two\n---\nBody',
  );
  expect(parseFrontmatter(skill.files['SKILL.md'] ?? '')).toMatchObject({
    name: 'n'.repeat(63),
    attrs: { license: 'license: |\n  one\n  two' },
  });
  // Stored skills are normalized again on later reads, so a second pass must change nothing.
  expect(normalizeSkill(skill)).toEqual(skill);
});

// A host that merely starts with github.com, another scheme or a .. in the path rejects the whole
// source. A commit hash of 41 digits is only emptied, and slashes around the path are trimmed.
test.each([
  [{ url: 'https://github.com.evil.example/a' }, null],
  [{ url: 'javascript:alert(1)//https://github.com/a' }, null],
  [{ path: 'a/../b' }, null],
  [
    { path: '/a/b/', commit_sha: 'a'.repeat(41) },
    { type: 'github', url: 'https://github.com/a/b', ref: 'HEAD', path: 'a/b', commit_sha: '' },
  ],
])('the source with %j', (fields, source) => {
  expect(normalizeSource({ type: 'github', url: 'https://github.com/a/b', ...fields })).toEqual(source);
});

const numbered = (count: number, body?: string) =>
  Array.from({ length: count }, (_, at) => testSkill(`s${at}`, body));

test('a document keeps what fits, and each slug once', () => {
  expect(normalizeDoc({ skills: numbered(25) }).skills).toHaveLength(20);
  // The built-in entry takes s0, so the later s0 is a duplicate, and 7 is no skill. Eight bodies
  // of 32,000 bytes fit into 262,144; s9 would pass that and is left out, yet the small skill
  // after it is still kept.
  const skills = [{ name: 'S0', builtin: true }, 7, ...numbered(10, 'x'.repeat(32_000)), testSkill('small')];
  const doc = normalizeDoc({ skills, project_disabled: { a: ['X', 'x', ''], b: [], '': ['x'] } });
  expect(slugsOf(doc.skills)).toEqual(['s0', 's1', 's2', 's3', 's4', 's5', 's6', 's7', 's8', 'small']);
  expect(doc.skills[0]).toEqual({ slug: 's0', builtin: true, enabled: true });
  // Slugs are put in lower case and listed once; blank slugs, empty lists and an empty project id
  // disappear.
  expect(doc.project_disabled).toEqual({ a: ['x'] });
});

test('validation names every problem, in order', () => {
  const skill = testSkill('s1', ' ', { description: '' });
  // One setup trips all six checks: the others already number 20, include an s1 and hold 20 ×
  // 14,000 = 280,000 bytes, more than 262,144.
  expect(validateSkill(skill, { others: numbered(20, 'x'.repeat(14_000)), builtins: [skill] })).toEqual([
    'Add a one-line description so the AI knows when to use it.',
    'Write some instructions.',
    'You already have a skill called "s1". Pick another name.',
    '"s1" is a built-in skill. Pick another name.',
    'You can have up to 20 skills. Delete one to add another.',
    'All your skills together can use up to 256 KB.',
  ]);
});
