export * from './calendars.ts';
export * from './linked.ts';
export { _inboxNewMailClick, _inboxSync, fetchMail as _inboxFetch } from './new-mail.ts';
export * from './sides.ts';
export * from './sounds.ts';
