import { panel } from '#core/page/panels.ts';

panel({ key: 'chat', label: 'Chat', icon: 'message', open: async (place) => (await import('./chat-page.ts')).openChats(place) });
panel({
  key: 'warroom',
  label: 'Sales Rooms',
  icon: 'trophy',
  open: async (place) => (await import('./sales-rooms.ts')).openSalesRooms(place),
});
