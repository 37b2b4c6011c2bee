/*
 * Sends synthetic drag events through the document and checks the overlay, the projects and the
 * calls recorded by the test hub. One DragDrop instance listens during all the tests, so its count
 * of entered elements carries over from one to the next.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestHub } from '../../testing/test-hub.ts';
import { el } from '../../ui/dom.ts';
import { DragDrop } from './drag-drop.ts';

const FOLDER = 'C:\\Games\\Obby';

const hub = createTestHub();
const [project] = hub.projects;
new DragDrop(hub).setup();

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  // The file's name serves as its path, and a path counts as a folder unless it ends in .png.
  vi.stubGlobal('shellBridge', {
    getPathForFile: (file: File) => file.name,
    isDirectory: async (path: string) => !path.endsWith('.png'),
  });
});

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * Without a path the drag carries text; without a target it happens on the body. It bubbles, since
 * the listeners sit on the document.
 */
function drag(type: string, path?: string, target: Element = document.body): DragEvent {
  const dataTransfer = new DataTransfer();
  if (path) dataTransfer.items.add(new File([], path));
  else dataTransfer.setData('text/plain', 'a text');
  const event = new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true });
  target.dispatchEvent(event);
  return event;
}

const isOverlayShown = () => document.querySelector('.drop-overlay:not(.hidden)') !== null;

test('the window offers itself to files only, until they leave it', () => {
  drag('dragenter');
  expect(isOverlayShown()).toBe(false);
  drag('dragleave');
  drag('dragenter', FOLDER);
  drag('dragenter', FOLDER);
  // Two enters and one leave: the count goes from 2 to 1, so the overlay stays.
  drag('dragleave', FOLDER);
  expect(isOverlayShown()).toBe(true);
  drag('dragleave', FOLDER);
  expect(isOverlayShown()).toBe(false);
});

test.each([
  ['a folder with a project', 'c:/games/obby', ['known'], true],
  ['another folder', 'C:\\Games\\Tycoon', ['known', 'Tycoon'], false],
  ['a picture', 'C:\\Games\\Obby\\icon.png', ['known'], false],
])('dropping %s', async (_case, path, projects, opensKnown) => {
  hub.projects = project ? [{ ...project, name: 'known', workingDir: FOLDER }] : [];
  hub.calls.length = 0;
  expect(drag('drop', path).defaultPrevented).toBe(true);
  // The drop is handled across several awaits; a timer's turn comes once they have settled.
  await new Promise((resolve) => setTimeout(resolve));
  expect(hub.projects.map(({ name }) => name)).toEqual(projects);
  expect(hub.calls.includes('projectManager.setActive')).toBe(opensKnown);
});

test('text can be dragged into a field', () => {
  const field = document.body.appendChild(el('textarea'));
  expect(drag('drop', undefined, field).defaultPrevented).toBe(false);
  expect(drag('drop').defaultPrevented).toBe(true);
});
