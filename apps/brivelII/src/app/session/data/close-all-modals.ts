import type { Injector } from '@angular/core';

/** Returns false if a modal stays open, because the person wants to keep what they wrote in it. */
export async function closeAllModals(injector: Injector): Promise<boolean> {
  const { ModalService } = await import('@app/shared/modal.service');
  const modals = injector.get(ModalService);
  await modals.whenAllOpened();
  return modals.dismissAll();
}
