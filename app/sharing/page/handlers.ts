export { _shareEntityNote } from './share-note.ts';
export { _shareResolveRooms } from './rooms-of.ts';
