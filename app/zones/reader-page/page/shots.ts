import { bookingPage, buyersPage, customerZone, workZone } from '../shared/samples.ts';

const address = '/pages/zone?preview=1';

export const shots: { name: string; address: string; call: [string, ...unknown[]] }[] = [
  { name: 'zone-page', address, call: ['showPreview', customerZone()] },
  { name: 'work-zone-page', address, call: ['showPreview', workZone()] },
  { name: 'buyers-page', address, call: ['showPreview', buyersPage()] },
  { name: 'booking-page', address, call: ['showPreview', bookingPage()] },
];
