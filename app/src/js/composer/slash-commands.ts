/** Prompts that are commands of the composer rather than words to the agent. */
import type { SlashCommandManagerApi } from '../core/contracts/composer.ts';
import type { Hub } from '../core/hub.ts';
import { byId, el, findById } from '../ui/dom.ts';

export interface SlashCommand {
  id: 'compact';
  command: `/${string}`;
  description: string;
}

export const SLASH_COMMANDS: readonly SlashCommand[] = Object.freeze([
  { id: 'compact', command: '/compact', description: 'Force conversation compaction' },
]);

const TOKEN = /^\s*(\/\S*)/;

/** The first word in lower case, when it begins with a slash. */
function getQueryToken(text: string): string {
  return TOKEN.exec(text)?.[1]?.toLowerCase() ?? '';
}

/** The command that a message names with its first word. */
export function findSlashCommand(text: string): SlashCommand | null {
  const token = getQueryToken(text);
  return SLASH_COMMANDS.find(({ command }) => command === token) ?? null;
}

/** Once more words follow, a half command is the beginning of a sentence, which Enter must send as it is. */
function commandsToOffer(text: string): SlashCommand[] {
  const token = getQueryToken(text);
  if (!token) return [];
  const hasMoreWords = /\S\s+\S/.test(text);
  return SLASH_COMMANDS.filter(({ command }) =>
    hasMoreWords ? command === token : command.startsWith(token),
  );
}

const itemId = ({ id }: SlashCommand) => `slash-command-${id}`;

const editor = () => byId('input-message', HTMLTextAreaElement);

/** The menu above the composer that completes a command while it is typed. */
export class SlashCommandManager implements SlashCommandManagerApi {
  private suggestions: readonly SlashCommand[] = [];
  private activeIndex = 0;

  constructor(private readonly hub: Hub) {}

  updateForInput(text: string): void {
    this.offer(commandsToOffer(text));
  }

  hide(): void {
    this.offer([]);
  }

  handleKeyDown(event: KeyboardEvent): boolean {
    const active = this.suggestions[this.activeIndex];
    if (!active) return false;
    switch (event.key) {
      case 'ArrowDown':
        this.step(1);
        break;
      case 'ArrowUp':
        this.step(-1);
        break;
      case 'Enter':
        // A command that is typed in full is sent.
        if (getQueryToken(editor().value) === active.command) return false;
        this.applyActiveCommand(active);
        break;
      case 'Tab':
        this.applyActiveCommand(active);
        break;
      case 'Escape':
        this.hide();
        break;
      default:
        return false;
    }
    event.preventDefault();
    return true;
  }

  private offer(commands: readonly SlashCommand[]): void {
    // Nearly every key of every prompt comes through here.
    if (commands.length === 0 && this.suggestions.length === 0) return;
    this.suggestions = commands;
    this.activeIndex = Math.max(0, Math.min(this.activeIndex, commands.length - 1));
    this.render();
  }

  private step(direction: 1 | -1): void {
    const count = this.suggestions.length;
    this.activeIndex = (this.activeIndex + direction + count) % count;
    this.render();
  }

  private applyActiveCommand({ command }: SlashCommand): void {
    const { hub } = this;
    const input = editor();
    input.value = input.value.replace(TOKEN, command);
    hub.stashPromptDraft(hub.activeChat?.id, input.value);
    hub.updateSendButton();
    this.hide();
    input.focus();
  }

  private render(): void {
    const menu = findById('slash-command-menu');
    menu?.classList.toggle('hidden', this.suggestions.length === 0);
    menu?.replaceChildren(
      ...this.suggestions.map((suggestion, index) => this.drawItem(suggestion, index === this.activeIndex)),
    );
    const active = this.suggestions[this.activeIndex];
    // The keyboard stays in the editor, so a screen reader learns of the menu from there.
    if (active) editor().setAttribute('aria-activedescendant', itemId(active));
    else editor().removeAttribute('aria-activedescendant');
  }

  private drawItem(suggestion: SlashCommand, isActive: boolean): HTMLElement {
    const { command, description } = suggestion;
    return el(
      'button',
      {
        id: itemId(suggestion),
        type: 'button',
        class: `menu-item slash-command-item${isActive ? ' active' : ''}`,
        tabIndex: -1,
        dataset: { command },
        attrs: { role: 'option', 'aria-selected': isActive },
        on: {
          mousedown: (event) => event.preventDefault(),
          click: () => this.applyActiveCommand(suggestion),
        },
      },
      el('span', { class: 'slash-command-label' }, command),
      el('span', { class: 'slash-command-desc' }, description),
    );
  }
}
