import { settingsCards, settingsSubs, settingsTabs } from '#core/page/settings-cards.ts';

/** The pages of each tab that has more than one. */
export const _CFG_SUBS: Partial<Record<string, { subs: [key: string, label: string][] }>> = {};

/** Brings the table up to the cards that the features have added. */
export function listSubs(): void {
  for (const tab of Object.keys(settingsTabs)) {
    const used = new Set<string | undefined>(settingsCards().flatMap((card) => (card.tab === tab ? card.sub : [])));
    const subs = Object.entries(settingsSubs).filter(([sub]) => used.has(sub));
    if (subs.length > 1) _CFG_SUBS[tab] = { subs };
  }
}
