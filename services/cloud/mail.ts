import { createTransport } from 'nodemailer';

type Transport = ReturnType<typeof createTransport>;
export type CloudMail = Parameters<Transport['sendMail']>[0];
export type SendMail = (mail: CloudMail) => Promise<{ messageId: string }>;

/** `smtp` is an address such as `smtps://user:password@host:465`. What a caller sends never names a file or an address to fetch. */
export function makeSendMail(smtp: string | undefined, from: string): SendMail {
  const transport = smtp ? createTransport(smtp) : undefined;
  return async (mail) => {
    if (!transport) throw new Error('This cloud sends no mail: ZOVIRA_CLOUD_SMTP names no server.');
    const { messageId } = await transport.sendMail({ from, ...mail, disableFileAccess: true, disableUrlAccess: true });
    return { messageId };
  };
}
