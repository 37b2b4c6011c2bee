import type { DragDropApi } from '../../core/contracts/chats.ts';
import type { Hub } from '../../core/hub.ts';
import { shellBridge } from '../../core/platform.ts';
import type { Project } from '../../core/records.ts';
import { el } from '../../ui/dom.ts';
import { icon } from '../../ui/icons.ts';
import { createProject, projectNameFromFolder } from './create-project.ts';

function bringsFiles({ dataTransfer }: DragEvent): boolean {
  return dataTransfer?.types.includes('Files') ?? false;
}

/** Text that is dragged into a field goes there; anything else that is dropped would lead the window away. */
function isTextForField(event: DragEvent): boolean {
  return !bringsFiles(event) && event.target instanceof Element && event.target.matches('input, textarea');
}

const comparable = (folder: string): string => folder.toLowerCase().replaceAll('\\', '/');

/** A folder dropped anywhere on the window opens its project. */
export class DragDrop implements DragDropApi {
  /** The overlay is made by the first drag that brings files. */
  private overlay: HTMLElement | null = null;
  /** Elements that the drag has entered and not left: it has left the window when there is none. */
  private entered = 0;

  constructor(private readonly hub: Hub) {}

  setup(): void {
    const onDrag = (type: 'dragenter' | 'dragleave' | 'dragover' | 'drop', act: (event: DragEvent) => void) =>
      document.addEventListener(type, (event) => {
        if (isTextForField(event)) return;
        event.preventDefault();
        act(event);
      });
    onDrag('dragenter', (event) => {
      this.entered += 1;
      if (bringsFiles(event)) this.showOverlay();
    });
    onDrag('dragleave', () => {
      this.entered -= 1;
      if (this.entered === 0) this.hideOverlay();
    });
    onDrag('dragover', ({ dataTransfer }) => {
      if (dataTransfer) dataTransfer.dropEffect = 'copy';
    });
    onDrag('drop', ({ dataTransfer }) => {
      this.entered = 0;
      this.hideOverlay();
      const file = dataTransfer?.files[0];
      if (file) void this.takeDrop(file);
    });
  }

  async handleDroppedFolder(folder: string): Promise<void> {
    const { hub } = this;
    // One of the stored projects may have this folder.
    await hub.projectManager.syncManager.whenSeeded();
    const isOfFolder = ({ workingDir }: Project) =>
      Boolean(workingDir) && comparable(workingDir ?? '') === comparable(folder);
    const project = hub.projects.find(isOfFolder);
    if (project) {
      console.log('[DROP] Found existing project:', project.id, project.name);
      hub.projectManager.setActive(project.id);
      return;
    }
    console.log('[DROP] Creating new project for folder:', folder);
    createProject(hub, { name: projectNameFromFolder(folder), workingDir: folder });
  }

  private async takeDrop(file: File): Promise<void> {
    const bridge = shellBridge();
    const path = bridge?.getPathForFile?.(file);
    if (!path) return;
    if (!(await bridge?.isDirectory?.(path))) {
      console.log('[DROP] Dropped item is not a directory:', path);
      return;
    }
    console.log('[DROP] Folder dropped:', path);
    await this.handleDroppedFolder(path);
  }

  private showOverlay(): void {
    if (!this.overlay) {
      this.overlay = el(
        'div',
        { class: 'drop-overlay' },
        icon('folder-plus', { size: 18 }),
        'Drop folder to open project',
      );
      document.body.append(this.overlay);
    }
    this.overlay.classList.remove('hidden');
  }

  private hideOverlay(): void {
    this.overlay?.classList.add('hidden');
  }
}
