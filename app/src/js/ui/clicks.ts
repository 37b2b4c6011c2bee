/** The second click of a double-click lands on whatever the first has put under the pointer, and isn't meant for it. */
function isSecondClick(event: MouseEvent): boolean {
  return event.detail > 1;
}

/** For a part of the page that appears under the pointer: its controls get neither that click nor the keyboard by it. */
export function ignoreSecondClicks(container: HTMLElement): void {
  const ignore = (event: MouseEvent) => {
    if (!isSecondClick(event)) return;
    event.preventDefault();
    event.stopPropagation();
  };
  container.addEventListener('mousedown', ignore, { capture: true });
  container.addEventListener('click', ignore, { capture: true });
}
