/** What a user does on the MCP page, for tests and pictures. */
import type { AppRun } from './app-kit.ts';

export async function openMcp(run: AppRun): Promise<void> {
  await run.click('#btn-settings');
  await run.click('[data-settings-section="mcp"]');
}

export const saveEditor = (run: AppRun) => run.click('.mcp-editor .btn.primary');

export async function pasteServers(run: AppRun, mcpServers: object): Promise<void> {
  await run.click('#mcp-panel [data-control="add"]');
  await run.click('.mcp-editor .link-btn');
  await run.page.keyboard.sendCharacter(JSON.stringify({ mcpServers }));
  await saveEditor(run);
}
