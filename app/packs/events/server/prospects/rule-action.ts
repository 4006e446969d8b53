import { askSelf } from '#core/server/own-route.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { needContact, type RuleAction } from '#outreach/automations/server/door.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { changeProspects } from '../../shared/prospects.ts';
import { _evRecById } from '../records.ts';

export const addToEvent: RuleAction = async ({ eventId = '' }, firing) => {
  const contact = needContact(firing);
  if (_doNotContact(contact)) return { idle: 'not invited: they must not be contacted' };
  const event = _evRecById(firing.app, eventId)?.rec;
  if (event?.eventProspects?.includes(contact.id))
    return { idle: `already on the invitation list of “${firstText(event, 'name', 'title')}”` };
  await askSelf(firing.app, changeProspects, { recordId: eventId, add: [contact.id] });
  return 'put on the event’s invitation list';
};
