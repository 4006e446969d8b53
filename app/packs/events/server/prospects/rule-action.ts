import { askSelf } from '#core/server/own-route.ts';
import { needContact, type RuleAction } from '#outreach/automations/server/door.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { changeProspects } from '../../shared/prospects.ts';

export const addToEvent: RuleAction = async ({ eventId = '' }, firing) => {
  const contact = needContact(firing);
  if (_doNotContact(contact)) return 'not invited: they must not be contacted';
  await askSelf(firing.app, changeProspects, { recordId: eventId, add: [contact.id] });
  return 'put on the event’s invitation list';
};
