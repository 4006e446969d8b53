import type { App } from '#core/server/app.ts';
import { scheduledBackup } from '#book/backup/server/door.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { _engDefaultRules, type Rule } from '#outreach/automations/shared/rule.ts';
import type { SetupDone } from '../../shared/needs.ts';

const engaged = new Set(['clicked', 'opened', 'opened_multi', 'replied']);
const said = ({ name, trigger, actions, enabled }: Rule): string => JSON.stringify([name, trigger, actions, enabled !== false]);
/** These stand in every install: as they came, nobody has chosen them. */
const cameAlong = new Map(_engDefaultRules().map((rule) => [rule.id, said(rule)]));

const isFilled = (...values: unknown[]): boolean => values.every((value) => String(value ?? '').trim() !== '');

/** Which of the walkthroughs that set something up have nothing left to do. */
export function setupDone({ store, loadConfig, use }: App): SetupDone {
  const config = loadConfig();
  const { gmailAppPassword, gmailEmail, smtpHost, imapHost, outlookOAuth, googleOAuth, backupSchedule } = config;
  const isCustom = config.emailProvider === 'custom';
  const byPassword = isFilled(gmailAppPassword, gmailEmail) && (!isCustom || isFilled(smtpHost, imapHost));
  const rules = store.getAll('automation');
  return {
    connect_mail: isFilled(outlookOAuth?.refreshToken) || isFilled(googleOAuth?.mail && googleOAuth.refreshToken) || byPassword,
    rules: rules.some((rule) => engaged.has(rule.trigger?.type ?? '') && rule.enabled !== false && cameAlong.get(rule.id) !== said(rule)),
    targets: (readAmount(config.quotaAmount) ?? 0) > 0,
    backup: use(scheduledBackup).isBlocked() || (isFilled(backupSchedule) && backupSchedule !== 'off'),
  };
}
