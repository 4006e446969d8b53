import { on } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';

panel({
  key: 'deepdive',
  label: 'Deep Dive',
  icon: 'layers',
  tables: ['company', 'contact', 'opportunity', 'activity', 'note', 'document', 'email', 'email_send', 'prospect_room', 'account_brief'],
  refresh: (_, changed) => on._ddRefresh(changed),
  open(place) {
    if (!place.querySelector('#deepDiveMount')) place.innerHTML = '<div id="deepDiveMount" class="deep-dive"></div>';
    return on.loadDeepDive();
  },
});
