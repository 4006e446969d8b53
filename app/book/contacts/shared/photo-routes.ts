import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

/** A contact's picture, under the contact's id: apart from the record, which lists read often. */
export interface ContactPhoto extends BaseRecord {
  /** A JPEG as a data address. */
  photo: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    contact_photo: ContactPhoto;
  }
}

export const contactPhotos: Route<object, { ok: true; photos: { [contactId: string]: string } }> = route('GET', '/api/contact/photos');
/** An empty text takes the picture away. */
export const savePhoto: Route<{ id: string; photo: string }, { ok: true; photo: string }> = route('POST', '/api/contact/photo');
