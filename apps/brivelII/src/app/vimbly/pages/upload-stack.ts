import type { Type } from '@angular/core';

const stack = () => document.querySelector<HTMLIonNavElement>('#upload-media-nav');

/** Opens a page on the stack of the upload. This also works from outside the stack. */
export async function pushToUploads(page: Type<unknown>, inputs: object = {}): Promise<void> {
  await stack()?.push(page, inputs);
}

export async function popFromUploads(): Promise<void> {
  const pages = stack();
  if (await pages?.canGoBack()) {
    await pages?.pop();
  }
}
