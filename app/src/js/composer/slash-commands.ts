/** Prompts that are commands of the composer rather than words to the agent. */
export interface SlashCommand {
  id: 'compact';
  command: `/${string}`;
  description: string;
}

export const SLASH_COMMANDS: readonly SlashCommand[] = Object.freeze([
  { id: 'compact', command: '/compact', description: 'Force conversation compaction' },
]);

/** The command that a message names with its first word. */
export function findSlashCommand(text: string): SlashCommand | null {
  const [word] = text.trim().toLowerCase().split(/\s/, 1);
  return SLASH_COMMANDS.find(({ command }) => command === word) ?? null;
}
