/** Real mail servers, for the tests of features that send and receive. */
export { startMailbox, type TestMailbox } from '#mail/mailbox/server/testing/mailbox.ts';
export { startSmtp, type TestSmtp } from '#mail/mailbox/server/testing/smtp.ts';
