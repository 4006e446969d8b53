export function openGallery(): void {}
