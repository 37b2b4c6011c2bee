import { escapeHtml, markup, type SafeMarkup } from '../core/markup.ts';

const NOTHING = markup``;

function isBlank(text: unknown): boolean {
  return typeof text !== 'string' || text.trim() === '';
}

/** The chip of a command that an activity row ran, with a drawer for its output. Empty without a command. */
export function statusCommandHTML(command: unknown, output?: unknown): SafeMarkup {
  if (isBlank(command)) return NOTHING;
  const chip = markup` <code class="status-command" role="button" aria-expanded="false" tabindex="0" title="Click to expand">${escapeHtml(String(command).trim())}</code>`;
  if (isBlank(output)) return chip;
  return markup`${chip}<div class="status-command-output"><div class="status-command-output-label">Output</div><pre class="status-command-output-text" tabindex="0">${escapeHtml(output)}</pre></div>`;
}
