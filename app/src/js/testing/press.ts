/** What the browser sends for a click with the mouse; `count` is 2 for the second one of a double click. */
export function press(target: HTMLElement, count = 1): void {
  const options = { detail: count, bubbles: true, cancelable: true };
  if (target.dispatchEvent(new MouseEvent('mousedown', options))) target.focus();
  target.dispatchEvent(new MouseEvent('click', options));
}
