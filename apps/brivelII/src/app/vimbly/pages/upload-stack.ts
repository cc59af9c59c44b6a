import type { Type } from '@angular/core';

const getUploadNavigation = () => document.querySelector<HTMLIonNavElement>('#upload-media-nav');

/** Opens a page on the stack of the upload. This also works from outside the stack. */
export async function openUploadPage(page: Type<unknown>, inputs: object = {}): Promise<void> {
  await getUploadNavigation()?.push(page, inputs);
}

export async function closeUploadPage(): Promise<void> {
  const pages = getUploadNavigation();
  if (await pages?.canGoBack()) {
    await pages?.pop();
  }
}
