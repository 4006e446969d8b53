import { tableName } from '#core/shared/records.ts';
import type { MailBill, MailOrder } from '#mail/life/shared/commerce.ts';
import type { Row } from './book.ts';
import type { Calendar } from './calendar.ts';

const accountEmail = 'mara.home@gmail.com';
const places = [
  { id: 'place-energy', companyName: 'Tideline Energy', companyUrl: 'tidelineenergy.example', placeKind: 'utility' },
  { id: 'place-shop', companyName: 'Fern & Field', companyUrl: 'fernandfield.example', placeKind: 'shop' },
  {
    id: 'place-dentist',
    companyName: 'Harbor Dental',
    companyUrl: 'harbordental.example',
    placeKind: 'provider',
    companyAddress: '4 Pier Road',
    companyCity: 'Astoria',
  },
  { id: 'place-music', companyName: 'Larkline Music', companyUrl: 'larkline.example', placeKind: 'other' },
] as const;

/** The seller's own life beside the work: a few places, what they sent, and what they ask for. */
export function* makeLife(calendar: Calendar): Generator<Row> {
  for (const place of places) yield { table: 'company', record: { ...place, space: 'life' } };
  const from = ([, shop]: typeof places): Pick<MailOrder, 'retailer' | 'domain' | 'companyId' | 'accountEmail'> => ({
    retailer: shop.companyName,
    domain: shop.companyUrl,
    companyId: shop.id,
    accountEmail,
  });
  const order = (id: string, days: number, more: Pick<MailOrder, 'orderNo' | 'status' | 'amount' | 'tracking' | 'subject'>): Row => {
    const at = calendar.at(days, 9, 20);
    return { table: 'mail_order', record: { id, ...from(places), emailId: '', at, seenAt: at, ...more } };
  };
  const tracking = [{ carrier: 'UPS', number: '1Z999AA10123456784', url: 'https://www.ups.com/track?tracknum=1Z999AA10123456784' }];
  yield order('life-order-1', -1, {
    orderNo: 'FF-20418',
    status: 'out for delivery',
    amount: 84.5,
    tracking,
    subject: 'Out for delivery: two linen shirts',
  });
  yield order('life-order-2', -3, {
    orderNo: 'FF-20377',
    status: 'ordered',
    amount: 36,
    tracking: [],
    subject: 'Order confirmation #FF-20377',
  });
  const bill = (id: string, place: (typeof places)[number], days: number, amount: number): Row => {
    const at = calendar.at(-6, 7, 5);
    const record: MailBill = {
      id,
      payee: place.companyName,
      domain: place.companyUrl,
      companyId: place.id,
      accountEmail,
      emailId: '',
      subject: 'Your bill is ready',
      at,
      seenAt: at,
      amount,
      due: calendar.day(days),
      payUrl: `https://${place.companyUrl}/pay`,
      status: 'open',
    };
    return { table: 'mail_bill', record };
  };
  yield bill('life-bill-1', places[0], -1, 82.1);
  yield bill('life-bill-2', places[2], 9, 140);
  for (const [at, days] of [-62, -31, -1].entries()) {
    const day = calendar.at(days, 6, 0);
    const { id: entityId, companyName: payee, companyUrl: domain } = places[3];
    const about = {
      payee,
      domain,
      amount: 9.99,
      date: day.slice(0, 10),
      at: day,
      entityType: 'company',
      entityId,
      accountEmail,
      source: 'email',
    };
    yield { table: tableName('mail_receipt'), record: { id: `life-receipt-${at + 1}`, ...about } };
  }
}
