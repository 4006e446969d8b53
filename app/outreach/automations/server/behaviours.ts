/* eslint-disable unicorn/no-thenable -- `then` is the second half of a sentence here, and no function */
import type { App } from '#core/server/app.ts';
import type { Behaviour } from '../shared/routes.ts';

/** What happens to outreach whatever the rules say. */
export function outreachBehaviours(app: App): Behaviour[] {
  const agentsOn = app.loadConfig().qvl?.enabled === true;
  return [
    {
      icon: 'send',
      name: 'Scheduled sends',
      when: 'a step or a follow-up is due',
      then: 'it goes out, unless the person must not be written to',
      cadence: 'every minute',
      status: 'always on',
      where: 'Scheduled',
    },
    {
      icon: 'ban',
      name: 'Unsubscribes',
      when: 'someone uses the unsubscribe link',
      then: 'they are opted out and their steps are cancelled',
      cadence: 'at each sync',
      status: 'always on',
      where: 'The contact’s status',
    },
    {
      icon: 'undo',
      name: 'Bounces',
      when: 'an email comes back for good',
      then: 'the next likely address is tried',
      cadence: 'at each sync',
      status: 'always on',
      where: 'The contact’s addresses',
    },
    {
      icon: 'reply',
      name: 'Auto-Respond',
      when: 'a contact you switched it on for writes',
      then: 'an answer is drafted for your review',
      cadence: 'at each sync',
      status: 'manual, per contact',
      where: 'The contact’s Relationship card',
    },
    {
      icon: 'agent',
      name: 'Quorvel agents',
      when: 'they find something worth doing',
      then: 'it waits for your approval',
      cadence: 'through the day',
      status: agentsOn ? 'on' : 'off',
      where: 'Waiting on you',
    },
  ];
}
