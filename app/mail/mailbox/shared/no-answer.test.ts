import { expect, test } from 'vitest';
import { noAnswerAddress, nobodyAnswers } from './no-answer.ts';

test.each([
  ['Shop <no-reply@shop.io>', true],
  ['payments-noreply@bank.io', true],
  ['shopnoreply@shop.io', true],
  ['donot-reply@shop.io', true],
  ['no_reply@email.shop.io', true],
  ['ne-pas-repondre@shop.io', true],
  ['bounces+123@list.io', true],
  ['auto.confirm.auto-confirm@shop.io', true],
  ['noreplying@shop.io', false],
  ['ilsa@postmaster.io', false],
  ['postmaster', false],
])('%s: %s', (address, isMachine) => expect(noAnswerAddress(address)).toBe(isMachine));

test.each([
  ['receipts@shop.io', 'Nordic Hosting, February', true],
  ['dana@buyer.io', 'Zugesagt: Kühlräume', true],
  ['Shop <billing@shop.io>', 'Your receipt from Shop #2201', true],
  ['orders@shop.io', 'Order confirmation 4711', true],
  ['invoices+eu@shop.io', 'Your March invoice is available', true],
  ['billing@buyer.io', 'Your invoice 4711 lacks our order number', false],
  ['orders@buyer.io', 'Order 4711: can you deliver in May?', false],
  ['receipts@shop.io', 'Re: The wrong VAT number', false],
  ['bookings@tool.io', 'Your demo with Dana is booked', true],
  ['reservations@hotel.io', 'Reservation confirmed: Quay Hotel', true],
  ['reservations@hotel.io', 'Your reservation: when do you arrive?', false],
  ['dana@buyer.io', 'Your receipt from Shop', false],
])('a receipt waits for no answer: %s, %s', (from, subject, isReceipt) => expect(nobodyAnswers({ from, subject })).toBe(isReceipt));

test.each([
  ['', true],
  [`${'_'.repeat(80)}\nMicrosoft Teams meeting\nMeeting ID: 123 456`, true],
  ['Dana Castell is inviting you to a scheduled Zoom meeting.\n\nJoin Zoom Meeting\nhttps://zoom.us/j/1', true],
  [`Does Thursday suit you?\n${'_'.repeat(80)}\nMicrosoft Teams meeting`, false],
])('an invitation waits for an answer once something is written in it: %j', (body, isBare) => {
  const attachments = [{ name: 'invite.ics', mime: 'text/calendar' }];
  expect(nobodyAnswers({ from: 'dana@buyer.io', subject: 'Site visit', body, attachments })).toBe(isBare);
});

test.each([
  ['Your bill is ready', 'Amount due: $259.00 Due date: January 12, 2027. Questions about your bill? Call us.', true],
  ['Ihre Rechnung RE-1188', 'Anbei unsere Rechnung. Rechnungsbetrag: € 1.234,50, zahlbar bis 14.01.2027.', true],
  ['Facture n° F2026-118', 'Net à payer : 389,90 € Échéance : 15/01/2027', true],
  ['Ihre Rechnung RE-1188', 'Der Betrag von € 1.234,50 ist am 14.01.2027 fällig. Können Sie unsere Bestellnummer ergänzen?', false],
  ['Ihre Rechnung RE-1188', 'Zahlbar bis 14.01.2027, aber die Bestellnummer fehlt.', false],
  ['AW: Ihre Rechnung RE-1188', 'Wir überweisen € 1.234,50 am 14.01.2027.', false],
  ['Invoice 2201 is overdue', 'We paid $300.00 on December 1. Please send a corrected invoice.', false],
])('a bill is paid and not answered, unless somebody asks about it: %s, %s', (subject, body, isBill) =>
  expect(nobodyAnswers({ from: 'accounts@firm.example', subject, body })).toBe(isBill),
);
