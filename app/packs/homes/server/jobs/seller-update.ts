/** Proposes one update a week to the seller of each listing with a published Seller Zone. */
import { counted } from '#core/shared/counted.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import type { Job } from '#ai/agents/server/door.ts';
import { isoWeek, isoWeekday } from '#ai/agents/shared/days.ts';
import { anyRecords } from '#book/records/server/door.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { isLive } from '#zones/hub/shared/zone.ts';
import { isOnMarket } from '../../shared/listing.ts';
import { sellerWeekly } from '../../shared/seller-page.ts';

const kind = 'qvl.seller_update';
const MAX_PER_RUN = 10;
const thursday = 4;
const hello = 'Hi {{first_name}},';

export const sellerUpdate: Job = {
  name: 'seller_update',
  kind,
  async *propose(ctx) {
    const { app, queue, now } = ctx;
    if (isoWeekday(now) < thursday || !app.answers(sellerWeekly)) return;
    const zones = await ctx.rows('prospect_room', ['entityType', 'entityId', 'roomToken', 'unpublishedAt']);
    const ids = zones.filter((zone) => zone.entityType === 'seller_zone' && isLive(zone)).map(({ entityId }) => text(entityId));
    if (ids.length) ctx.looked(ids.length, counted(ids.length, 'Seller Zone'));
    let tried = 0;
    for (const { type, record } of app.use(anyRecords).find(ids).values()) {
      // Once the home is sold there is no week to tell of, though its page may stay.
      if (!isOnMarket(record)) continue;
      const stamp = `seller_update:${record.id}:${isoWeek(now)}`;
      const seller = firstText(record, 'sellerRef').replace(/^contact:/, '') || firstAddress(firstText(record, 'seller'));
      const recipients = ctx.people([seller]);
      if (!recipients[0] || (await queue.seen(stamp))) continue;
      if (++tried > MAX_PER_RUN) return;
      const mail = await ctx.attempt(`seller update ${record.id}`, () => queue.self(sellerWeekly, { listingId: record.id }));
      if (!mail) continue;
      const [about, who] = [{ entityType: type, entityId: record.id }, recipients[0].name || recipients[0].email];
      yield {
        kind,
        stamp,
        replaces: true,
        ...about,
        who,
        title: `Send ${who} this week’s update on ${firstText(record, 'address', 'property', 'name') || 'their home'}`,
        why: ['Written from the numbers on their Seller Zone', 'They have had no update this week'],
        ...(await ctx.file({
          ...about,
          recipients,
          subject: mail.subject,
          body: `${hello}\n\n${mail.text}`,
          html: `<p>${hello}</p>${mail.html}`,
        })),
      };
    }
  },
};
