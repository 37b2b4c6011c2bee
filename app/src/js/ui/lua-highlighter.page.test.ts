/*
 * Runs both Lua highlighters over code full of tags, quotes and entities, and parses their markup
 * as the page would.
 */
import { expect, test } from 'vitest';
import { fromMarkup } from './dom.ts';
import { highlightLua, highlightLuaPlainly } from './lua-highlighter.ts';

const HOSTILE = [
  '<img src=x onerror="alert(1)">',
  'print("</span><script>alert(1)</script>")',
  `-- <b title='x'> &lt; &amp;#39;`,
  'a.<i>b</i>.c = "<span class="hljs-title">f</span>"',
  `math.<u>floor</u>('&quot;') "a--b" <s>`,
  'function <x>:Kick(a<b>)',
  '[[ <p> ]] .. `<q>{game}</q>`',
];

test.each(HOSTILE)('%s shows as it was written', (code) => {
  for (const highlight of [highlightLua, highlightLuaPlainly]) {
    const shown = fromMarkup(highlight(code));
    // Markup taken from the code would vanish from the text, and an entity escaped wrongly would
    // read differently.
    expect(shown.textContent).toBe(code);
    expect([...shown.querySelectorAll('*')].every((element) => element.localName === 'span')).toBe(true);
  }
});
