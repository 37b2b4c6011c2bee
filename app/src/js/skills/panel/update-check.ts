/** The card under an installed skill that says what its source has changed. */

import { el } from '../../ui/dom.ts';
import { button, controls, noticeBlock } from '../../ui/settings-pieces.ts';
import type { Skill } from '../format/skill-format.ts';
import type { SkillUpdate } from '../import/github-import.ts';
import { describeLink, linkFromSource } from '../import/github-link.ts';
import { describeDiff } from '../import/skill-diff.ts';
import { noticeBlocks, stackedCard, TRUST_LINE } from './pieces.ts';

/** The check still loads while it has neither an error nor a result. */
export interface UpdateCheck {
  slug: string;
  accountId: string;
  /**
   * Compared with undefined instead of tested for truth, so an empty message still counts as a
   * failed check and ends the loading state.
   */
  error?: string;
  result?: SkillUpdate;
}

export const isLoading = ({ error, result }: UpdateCheck): boolean => error === undefined && !result;

/**
 * The order of the cases decides what is shown: an error hides a result, and the spinner appears
 * when there is neither, the same condition as isLoading.
 */
function findings(skill: Skill, { error, result }: UpdateCheck): HTMLElement[] {
  if (error !== undefined) return noticeBlocks('error', [error]);
  if (!result) {
    const label = describeLink(linkFromSource(skill.source));
    return [
      el(
        'span',
        { class: 'skill-busy', attrs: { role: 'status' } },
        el('span', { class: 'spin' }),
        `Checking ${label} for changes…`,
      ),
    ];
  }
  // Notices are shown even when the diff is unchanged, while the trust line goes with changed
  // text, which is what the user is about to accept.
  const { diff, notices } = result;
  return [
    noticeBlock({ kind: diff.changed ? 'warn' : 'ok', text: describeDiff(diff) }),
    ...(diff.changed ? [el('span', { class: 'hint' }, TRUST_LINE)] : []),
    ...noticeBlocks('warn', notices),
  ];
}

export function updateCheckCard(
  skill: Skill,
  check: UpdateCheck,
  actions: { close(): void; replace(update: SkillUpdate): void },
): HTMLElement {
  // Null while the check loads, after a failure without a result and when nothing changed. This
  // one value decides both buttons: with an update the first reads "Keep mine" and stays quiet
  // beside "Replace", otherwise it is a plain "Close" on its own.
  const update = check.result?.diff.changed ? check.result : null;
  return stackedCard(
    'skill-update',
    `Update ${skill.name}`,
    'Nothing is replaced until you choose to.',
    el('div', { class: 'skill-stack' }, findings(skill, check)),
    controls(
      button(update ? 'Keep mine' : 'Close', actions.close, {
        look: update ? 'btn quiet' : 'btn',
        control: 'close-update',
      }),
      update &&
        button('Replace with the new version', () => actions.replace(update), {
          look: 'btn primary',
          control: 'replace',
        }),
    ),
  );
}
