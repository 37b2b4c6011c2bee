import { beforeEach, expect, test, vi } from 'vitest';
import { createTestHub } from '../testing/test-hub.ts';
import { byId } from '../ui/dom.ts';
import { SettingsNav } from './settings-nav.ts';

beforeEach(() => {
  document.body.innerHTML = `<div id="settings-modal">
    <input id="settings-search-input"><h1 id="settings-page-title"></h1><p id="settings-page-desc"></p>
    <div id="settings-scroll">
      <section class="settings-panel" data-settings-panel="mcp">
        <div class="settings-section hidden" id="mcp-obsidian-section"><div class="settings-row">Obsidian</div></div>
        <div class="settings-section"><div class="settings-row hidden" id="advanced-input-settings-group">Mouse</div></div>
      </section>
      <p class="hidden" id="settings-search-empty"></p>
    </div>
  </div>`;
});

test.each([
  ['obsidian', 'mcp-obsidian-section'],
  ['mouse', 'advanced-input-settings-group'],
] as const)(
  'a search for %s finds nothing while the page hides it, and finds it once it shows',
  async (query, id) => {
    const nav = new SettingsNav(createTestHub());
    nav.bind();
    byId('settings-search-input', HTMLInputElement).value = query;
    nav.applySearch(query);
    const found = () => [
      byId('settings-search-empty').classList.contains('hidden'),
      document.querySelector('.settings-panel.is-search-hit') !== null,
    ];
    expect(found()).toEqual([false, false]);
    byId(id).classList.remove('hidden');
    await vi.waitFor(() => expect(found()).toEqual([true, true]));
  },
);
