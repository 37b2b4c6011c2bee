import { expect, test } from 'vitest';
import { highlightLua, highlightLuaPlainly } from './lua-highlighter.ts';

/** "game:GetService" with its spans written as class(text). */
function short(markup: string): string {
  return markup.replace(/<span class="(?:hljs-|lua-)?([^"]*)">/g, '$1(').replaceAll('</span>', ')');
}

test.each([
  ['a declared method', 'function Player:Kick()', 'function(keyword(function) Player:title(Kick)params(()))'],
  ['a declared function', 'function spawn()', 'function(keyword(function) title(spawn)params(()))'],
  ['a library call', 'Vector3int16.new(1)', 'builtin-name(Vector3int16).builtin-member-name(new)(number(1))'],
  ['no library in a longer name', 'aftermath.Fire(x)', 'aftermath.method-name(Fire)(x)'],
  [
    'a chain of properties',
    'workspace.Map.Door:Destroy()',
    'workspace.property-name(Map).property-name(Door):method-name(Destroy)()',
  ],
  ['an assigned property', 'part.Parent = model', 'part.property-name(Parent) = model'],
  ['a compared property', 'a.Health < b.Health', 'a.property-name(Health) &lt; b.property-name(Health)'],
  ['a property that ends a line', 'a.Glow\nb', 'a.property-name(Glow)\nb'],
  ['a joined text', 'a ..name', 'a ..name'],
  ['a global', 'game.Players', 'builtin-name(game).property-name(Players)'],
  ['no global in a text', 'f("game")', 'f(string(&quot;game&quot;))'],
  ['no self in a comment', '-- self', 'comment(-- self)'],
])('%s', (_name, code, expected) => {
  expect(short(highlightLua(code))).toBe(expected);
});

test.each([
  ['quotes stay quotes', "f('it\\'s 1')", 'f(string(&#39;it\\&#39;s number(1)&#39;))'],
  ['an open quote is no text', `don't say "hi"`, 'don&#39;t say string(&quot;hi&quot;)'],
  ['a global outside texts only', 'game "game"', 'builtin-name(game) string(&quot;game&quot;)'],
  ['a comment ends with its line', 'a -- b\nnil', 'a comment(-- b)\nkeyword(nil)'],
])('without the highlighter: %s', (_name, code, expected) => {
  expect(short(highlightLuaPlainly(code))).toBe(expected);
});

// A script may be one line of any length; a pattern that reads it again and again would freeze the page for minutes.
test.each([
  ['escaped quotes', "'", "\\'"],
  ['a chain', 'a', '.a'],
  ['spaces', 'a.b', ' '],
  ['dashes', '', '-'],
  ['open brackets', '', '[='],
])('%s in one long line are coloured at once', (_name, start, repeated) => {
  const code = start + repeated.repeat(150_000);
  const started = performance.now();
  highlightLua(code);
  highlightLuaPlainly(code);
  expect(performance.now() - started).toBeLessThan(20_000);
});
