import type { App } from '#core/server/app.ts';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { startingBetween } from '#day/calendar/server/door.ts';
import { wall } from '#mail/filing/server/door.ts';
import { showsIn } from '#mail/filing/shared/sides.ts';
import { ownOnes } from '#team/sync/server/door.ts';
import type { LifeNotice } from '../shared/commerce.ts';
import { dollars } from '../shared/money.ts';
import { returnWindow } from '../shared/return-window.ts';
import { readBills, readOrders } from './commerce/briefs.ts';

const dayMs = 86_400_000;
/** A parcel that was out for delivery long ago has come, whatever its mails say. */
const parcelMs = 2 * dayMs;

async function appointments(app: App): Promise<LifeNotice[]> {
  const now = app.now();
  const sideOf = await app.use(wall)._wallSideMap();
  const soon = (await startingBetween(app.store, 'activity', now, now + dayMs)).filter(ownOnes(app));
  return soon.flatMap((activity) => {
    const { id, companyId } = activity;
    // Work meetings have reminders of their own.
    if (!companyId || !showsIn(sideOf(companyId), 'life') || firstText(activity, 'status') === 'cancelled') return [];
    const time = new Date(firstText(activity, 'meetingStart')).toLocaleString(undefined, {
      weekday: 'short',
      ...(!activity.allDay && { hour: 'numeric', minute: '2-digit' }),
    });
    return [
      { id: `appointment:${id}`, kind: 'appointment' as const, title: firstText(activity, 'subject') || 'Appointment', detail: time },
    ];
  });
}

/** What today and tomorrow bring on the personal side, and the orders whose last days to go back these are. */
export async function readNotices(app: App): Promise<LifeNotice[]> {
  const now = new Date(app.now());
  // An overdue bill is told of on three days; then it stands on the page of bills.
  const [late, soon, lastReturn] = [-3, 1, 3].map((days) => localDay(new Date(inDays(days, app.now())))) as [string, string, string];
  const [{ groups: orders }, { groups: bills }] = await Promise.all([readOrders(app, 'life'), readBills(app, 'life')]);
  const parcels = orders.outForDelivery.orders.filter(({ seenAt }) => app.now() - Date.parse(seenAt) < parcelMs);
  const due = [...bills.overdue.bills, ...bills.thisWeek.bills, ...bills.nextWeek.bills].filter(
    (bill) => bill.due <= soon && bill.due >= late,
  );
  const returns = Object.values(orders).flatMap((group) => group.orders.flatMap((order) => returnWindow(order, lastReturn, now) ?? []));
  return [
    ...parcels.map(({ id, retailer, orderNo }) => ({
      id: `package:${id}`,
      kind: 'package' as const,
      title: `Out for delivery — ${retailer}`,
      detail: orderNo && `Order ${orderNo}`,
    })),
    ...due.map((bill) => ({
      id: `bill:${bill.id}:${bill.due < localDay(now) ? 'late' : bill.due}`,
      kind: 'bill' as const,
      title: `${bill.payee} ${bill.due < localDay(now) ? 'is overdue' : 'is due'}`,
      detail: [dollars(bill.amount) || bill.asked, nearDay(bill.due, now)].filter(Boolean).join(' · '),
    })),
    ...(await appointments(app)),
    ...returns.map(({ id, title, when }) => ({
      id: `return:${id}`,
      kind: 'return' as const,
      title,
      detail: `Last day: ${nearDay(when, now)}`,
    })),
  ];
}
