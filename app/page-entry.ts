import './features.page.ts';

if (new URLSearchParams(location.search).has('kit')) void import('#core/page/gallery/gallery.ts').then((gallery) => gallery.openGallery());
