import { answer, type Answered } from '#core/server/feature.ts';
import { imageReply } from '#core/server/image-reply.ts';
import { bodyUpTo } from '#core/server/outbound/body-up-to.ts';
import { refuse } from '#core/server/reply.ts';
import { logoOf, orgLogoBytes } from '#mail/mailbox/shared/signature.ts';

const mostBytes = 2 * 1024 * 1024;

export const answerOrgLogo: Answered = answer(orgLogoBytes, {}, async (_, app) => {
  const logo = logoOf(app.loadConfig());
  const signal = AbortSignal.timeout(15_000);
  const read = logo.startsWith('data:') ? fetch(logo) : logo ? app.fetch('picture', logo, { outside: true, signal }) : undefined;
  const response = await read?.catch(() => undefined);
  const type = response?.headers.get('content-type') ?? '';
  return response?.ok && type.startsWith('image/')
    ? imageReply(type, await bodyUpTo(response, mostBytes), 0)
    : refuse(404, 'There is no logo to be read.');
});
