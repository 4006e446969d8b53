import { createTransport } from 'nodemailer';

type Transport = ReturnType<typeof createTransport>;
export type CloudMail = Parameters<Transport['sendMail']>[0];
export type SendMail = (mail: CloudMail) => Promise<{ messageId: string }>;

/** The cloud's address alone, out of its name and address. */
export const addressOf = (sender: string): string => sender.replace(/^.*<|>$/g, '');

/** Who a mail comes from that the cloud sends for a user: readers know them, and not the cloud. */
export function sentFor(sender: string, user: string): CloudMail {
  return user ? { from: { name: /\bzovira\b/i.test(user) ? user : `${user} via zovira`, address: addressOf(sender) } } : {};
}

/** A password holds signs that mean something in an address, such as # or @, and is mostly written as it is. No error may quote it. */
function withLoginEncoded(smtp: string): string {
  const [, scheme = '', login = '', host = ''] = /^(smtps?:\/\/)(.*@)?([^@]+)$/i.exec(smtp) ?? [];
  const encoded = login.slice(0, -1).replace(/%(?![\da-f]{2})|[^\w%:]/giu, encodeURIComponent);
  const url = scheme + encoded + login.slice(-1) + host;
  if (!URL.canParse(url)) throw new Error('ZOVIRA_CLOUD_SMTP can’t be read. Write it as smtps://user:password@host.');
  return url;
}

/** `smtp` is an address such as `smtps://user:password@host:465`. What a caller sends never names a file or an address to fetch. */
export function makeSendMail(smtp: string | undefined, from: string): SendMail {
  const transport = smtp ? createTransport(withLoginEncoded(smtp)) : undefined;
  return async (mail) => {
    if (!transport) throw new Error('This cloud sends no mail: ZOVIRA_CLOUD_SMTP names no server.');
    const { messageId } = await transport.sendMail({ from, ...mail, disableFileAccess: true, disableUrlAccess: true });
    return { messageId };
  };
}
