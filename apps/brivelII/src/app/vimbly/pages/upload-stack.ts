import type { Type } from '@angular/core';

/** Ionic's stack of pages within the modal for uploads. */
const getUploadNavigation = () => document.querySelector<HTMLIonNavElement>('#upload-media-nav');

/** Opens a page within the modal for uploads. */
export async function openUploadPage(page: Type<unknown>, inputs: object = {}): Promise<void> {
  await getUploadNavigation()?.push(page, inputs);
}

export async function closeUploadPage(): Promise<void> {
  const navigation = getUploadNavigation();
  const canGoBack = await navigation?.canGoBack();
  if (canGoBack) {
    await navigation?.pop();
  }
}
