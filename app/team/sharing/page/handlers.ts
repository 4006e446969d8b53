export { _shareEntityNote } from './share-note.ts';
export { _shareResolveRooms } from './rooms-of.ts';
export { _roomAddNoteInline, _roomAddOpp } from './view/add.ts';
export { _roomLifecycleTypes, _roomLoadCardData } from './view/card-data.ts';
export { _roomEntityCtx } from './view/context.ts';
export { _roomMountFor, loadSharedRoom } from './view/load.ts';
export { _ROOM_ENTITY_CARDS, _roomSectionBody } from './view/section-body.ts';
