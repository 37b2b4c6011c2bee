/*
 * Checks what is left of markup on both ways through `sanitizeHtml`: plain tags pass as text,
 * while anything else goes through the purifier and its hooks. Most cases compare strings; the
 * task list and the last test need the drawn elements.
 */
import { expect, test, vi } from 'vitest';
import { sanitizedFragment, sanitizeHtml } from './sanitize.ts';

// Foreign tags fall at two stages. A paired `<title>` or `<marquee>` loses its tags before any
// parsing, so its text stays; a `<script>` or `<form>` is left for the purifier, which drops it
// with its content. An `<Object>` without a partner gets its `<` escaped. Of the classes `modal
// hljs-string hidden` only the middle one passes the filter, and a class list left empty, as with
// `status-command`, takes the attribute with it.
test.each([
  ['a script goes with its content', 'a<script>alert(1)</script>b', 'ab'],
  ['a form goes with its content', 'a<form><b>pay</b><input></form>b', 'ab'],
  ['an unknown element leaves its text', '<section>a<marquee>b</marquee></section>', 'ab'],
  ['handlers, styles and ids go', '<p id="x" style="top:0" onclick="f()">a</p>', '<p>a</p>'],
  ['a script address goes', '<a href="java\nscript:alert(1)">a</a>', '<a>a</a>'],
  ['a data page goes', '<a href="data:text/html,x">a</a>', '<a>a</a>'],
  [
    'a data picture stays',
    '<img src="data:image/png;base64,AA==">',
    '<img src="data:image/png;base64,AA==">',
  ],
  ['data of another kind is no picture', '<img src="data:text/html,x" alt="a">', '<img alt="a">'],
  ['a local file stays', '<a href="file:///C:/a%20b.lua">a</a>', '<a href="file:///C:/a%20b.lua">a</a>'],
  ['a drive path stays', '<a href="C:\\a.png">a</a>', '<a href="C:\\a.png">a</a>'],
  ['a code colour stays', '<code class="language-lua"><span class="hljs-keyword">if</span></code>', null],
  ['a class elsewhere goes', '<p class="modal">a</p>', '<p>a</p>'],
  [
    'our own looks are not lent',
    '<span class="modal hljs-string hidden">a</span><code class="status-command">b</code>',
    '<span class="hljs-string">a</span><code>b</code>',
  ],
  [
    'elements that hide their text give it up',
    '<title>a</title><template>b</template><video>c</video><svg><text>d</text></svg><math>e</math>',
    'abcde',
  ],
  ['a tag that is never closed is text', '<p>Array<Object> b</p>', '<p>Array&lt;Object&gt; b</p>'],
  ['a comment goes', 'a<!-- <title> -->b', 'ab'],
  ['a text field goes', 'a<input type="text" value="b">c', 'ac'],
  ['a table keeps its alignment', '<table><tbody><tr><td align="right">1</td></tr></tbody></table>', null],
])('%s', (_name, html, expected) => {
  // An expected value of null means that the markup comes back unchanged.
  expect(sanitizeHtml(html)).toBe(expected ?? html);
});

test('a task list shows its boxes disabled', () => {
  // The source has no `disabled`: `finishInput` adds it, and leaves `checked` as it was.
  const box = sanitizedFragment('<li><input type="checkbox" checked> done</li>').querySelector('input');
  expect(box).toMatchObject({ type: 'checkbox', checked: true, disabled: true });
});

/**
 * Has no ampersand, which would be escaped in the expected markup.
 */
const WEB_PICTURE = 'https://x.example/?k=1';

// The link takes its words from the alternative text, or from the address if there is none. Inside
// another link only the words stay, inserted as text, so `<b>` comes out escaped.
test.each([
  ['local', '<img src="/home/me/a.png" alt="shop">', '<img src="/home/me/a.png" alt="shop">'],
  [
    'of the web',
    `<img src="${WEB_PICTURE}" alt="shop" title="Shop">`,
    `<a href="${WEB_PICTURE}" title="Shop">shop</a>`,
  ],
  ['without a name', `a <img src="${WEB_PICTURE}">`, `a <a href="${WEB_PICTURE}">${WEB_PICTURE}</a>`],
  ['of another computer', '<img src="//host/a.png" alt="shop">', '<a href="//host/a.png">shop</a>'],
  [
    'in a link',
    `<a href="https://y.example"><img src="${WEB_PICTURE}" alt="<b>"></a>`,
    '<a href="https://y.example">&lt;b&gt;</a>',
  ],
])('a picture %s', (_name, html, expected) => {
  expect(sanitizeHtml(html)).toBe(expected);
});

test('what Markdown makes without links and pictures is drawn at once, as the purifier would leave it', () => {
  const plain = [
    '<h2>Step</h2><p>a <strong>b</strong> &amp; &quot;c&quot; &lt;script&gt;<br>d</p><hr>',
    '<pre><code class="language-lua">\n  if a &lt; b then\n</code></pre><blockquote><p>e</p></blockquote>',
    '<table><thead><tr><th align="right">1</th></tr></thead><tbody><tr><td>2</td></tr></tbody></table>',
    '<ul><li><p>f</p></li><li>g<ol><li>h</li></ol></li></ul><p><b>i<i>j</b>k</i></p>',
  ].join('\n');
  // Compares what the parser makes of the markup, since the short way returns its text unparsed:
  // entities and the crossed `<b>` and `<i>` would differ as strings.
  const draw = (html: string) => {
    const drawn = document.createElement('div');
    drawn.append(sanitizedFragment(html));
    return drawn.innerHTML;
  };
  const link = '<a href="https://x.example">x</a>';
  // The purifier parses through `DOMParser`, so the calls tell which way the markup took.
  const purify = vi.spyOn(DOMParser.prototype, 'parseFromString');
  const drawn = draw(plain);
  expect(purify).not.toHaveBeenCalled();
  // The `href` alone sends the whole text through the purifier; the part before the link must
  // still come out the same.
  expect(draw(plain + link)).toBe(drawn + link);
  expect(purify).toHaveBeenCalledOnce();
  purify.mockRestore();
});
