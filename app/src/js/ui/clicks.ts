/** The second click of a double-click lands on whatever the first has put under the pointer, and isn't meant for it. */
function isSecondClick(event: MouseEvent): boolean {
  return event.detail > 1;
}

function ignoreSecondClick(event: MouseEvent): void {
  if (!isSecondClick(event)) return;
  event.preventDefault();
  event.stopPropagation();
}

/** For a part of the page that appears under the pointer: a second click neither presses nor focuses its controls. */
export function ignoreSecondClicks(container: HTMLElement): void {
  container.addEventListener('mousedown', ignoreSecondClick, { capture: true });
  container.addEventListener('click', ignoreSecondClick, { capture: true });
}

/** For a control that goes with its click and leaves anything in its place. Holds until the user clicks anew. */
export function ignoreRestOfClick(): void {
  const rest = new AbortController();
  const options = { capture: true, signal: rest.signal };
  const onPress = (event: MouseEvent) => (isSecondClick(event) ? ignoreSecondClick(event) : rest.abort());
  document.body.addEventListener('mousedown', onPress, options);
  document.body.addEventListener('click', ignoreSecondClick, options);
}
