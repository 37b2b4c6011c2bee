import type { SettingsNavApi } from '../core/contracts/settings.ts';
import type { Hub } from '../core/hub.ts';
import { byId, findById, setShown } from '../ui/dom.ts';
import { isComposing } from '../ui/keys.ts';
import { IN_HAND } from '../ui/settings-pieces.ts';

const FIRST_SECTION = 'general';

/**
 * Sections and search of the settings page. Presentation only: one panel shows at a time, or, while a search runs, every
 * panel with the rows that match.
 */
export class SettingsNav implements SettingsNavApi {
  private root: HTMLElement | null = null;
  /** The panel that shows when no search runs. */
  private activeSection = FIRST_SECTION;

  constructor(private readonly hub: Hub) {}

  bind(): void {
    const root = findById('settings-modal');
    if (!root || this.root) return;
    this.root = root;
    const search = byId('settings-search-input', HTMLInputElement);
    for (const item of this.all('.settings-nav-item')) {
      item.addEventListener('click', () => {
        this.clearSearch();
        this.showSection(item.dataset.settingsSection ?? FIRST_SECTION);
      });
    }
    search.addEventListener('input', () => this.applySearch(search.value));
    search.addEventListener('keydown', (event) => {
      if (event.key !== 'Escape' || !search.value || isComposing(event)) return;
      event.stopPropagation();
      this.clearSearch();
      this.showSection(this.activeSection);
    });

    // Panels draw, show and hide their rows while a search runs, too.
    new MutationObserver(() => {
      if (search.value) this.applySearch(search.value);
    }).observe(byId('settings-scroll'), { childList: true, subtree: true, attributeFilter: ['class'] });

    let wasHidden = root.classList.contains('hidden');
    new MutationObserver(() => {
      const isHidden = root.classList.contains('hidden');
      if (wasHidden && !isHidden) {
        this.clearSearch();
        this.showSection(FIRST_SECTION);
      }
      wasHidden = isHidden;
    }).observe(root, { attributeFilter: ['class'] });
  }

  showSection(id: string): void {
    const panels = this.panels();
    const shown = panels.find(({ dataset }) => dataset.settingsPanel === id) ?? panels[0];
    if (!shown) return;
    this.activeSection = shown.dataset.settingsPanel ?? FIRST_SECTION;
    // The settings' dropdowns are those of the composer.
    this.hub.closeComposerDropdowns();
    for (const panel of panels) panel.classList.toggle('is-active', panel === shown);
    for (const item of this.all('.settings-nav-item')) {
      const isActive = item.dataset.settingsSection === this.activeSection;
      item.classList.toggle('is-active', isActive);
      if (isActive) item.setAttribute('aria-current', 'page');
      else item.removeAttribute('aria-current');
    }
    this.setHeader(shown.dataset.title, shown.dataset.desc);
    byId('settings-scroll').scrollTop = 0;
  }

  clearSearch(): void {
    byId('settings-search-input', HTMLInputElement).value = '';
    this.applySearch('');
  }

  applySearch(text: string): void {
    if (!this.root) return;
    const query = text.trim().toLowerCase();
    this.root.classList.toggle('is-searching', query !== '');
    for (const row of this.all('.settings-row')) {
      const matches =
        !query || row.classList.contains(IN_HAND) || row.textContent.toLowerCase().includes(query);
      row.classList.toggle('is-search-miss', !matches);
    }
    for (const section of this.all('.settings-section')) {
      section.classList.toggle('is-search-miss', query !== '' && !hasHit(section));
    }
    const panels = this.panels();
    for (const panel of panels) {
      const hit = panel.querySelector('.settings-section:not(.is-search-miss)') !== null;
      panel.classList.toggle('is-search-hit', query !== '' && hit);
    }
    const foundNothing = query !== '' && !panels.some(({ classList }) => classList.contains('is-search-hit'));
    setShown('settings-search-empty', foundNothing);
    if (query) {
      this.setHeader('Search', `Results for “${text.trim()}”`);
      return;
    }
    const active = panels.find(({ dataset }) => dataset.settingsPanel === this.activeSection);
    this.setHeader(active?.dataset.title, active?.dataset.desc);
  }

  setHeader(title = '', description = ''): void {
    byId('settings-page-title').textContent = title;
    byId('settings-page-desc').textContent = description;
  }

  panels(): HTMLElement[] {
    return this.all('.settings-panel');
  }

  private all(selector: string): HTMLElement[] {
    return [...(this.root?.querySelectorAll<HTMLElement>(selector) ?? [])];
  }
}

/** What the page hides by itself doesn't count, nor do sections of another platform. */
function hasHit(section: HTMLElement): boolean {
  const isElsewhere =
    section.classList.contains('platform-win32-only') && !document.body.classList.contains('platform-win32');
  if (isElsewhere || section.classList.contains('hidden')) return false;
  return section.querySelector('.settings-row:not(.is-search-miss, .hidden)') !== null;
}
