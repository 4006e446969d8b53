import { expose, on } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import { settingsCard } from '#core/page/settings-cards.ts';
import { _zvCfgEnsure } from './config.ts';

declare module '#core/page/handlers.ts' {
  interface Handlers {
    _zvCfgEnsure: typeof _zvCfgEnsure;
  }
}
expose({ _zvCfgEnsure });

panel({
  key: 'inbox',
  label: 'Inbox',
  also: 'mails emails',
  icon: 'inbox',
  tables: ['email', 'email_send', 'email_rule', 'company', 'partner', 'contact', 'lead', 'document', 'folder'],
  open: () => on._inboxOpenPanel(),
  refresh: (_, written) => on.loadInboxPage(written),
});
settingsCard({ tab: 'integrations', sub: 'calendar', label: 'Calendars', icon: 'calendar', open: (place) => on._calSettingsOpen(place) });
settingsCard({ tab: 'integrations', sub: 'email', label: 'Trusted senders', icon: 'eye', open: (place) => on._trustOpen(place) });
settingsCard({ tab: 'integrations', sub: 'email', label: 'Muted senders', icon: 'eyeoff', open: (place) => on._mutedOpen(place) });
