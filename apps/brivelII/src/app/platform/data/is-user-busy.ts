const others = ['ion-alert', 'ion-popover', 'ion-action-sheet'].map((name) => `${name}:not(.overlay-hidden)`);

/** Whether somebody writes, or has a question or menu before them: then nothing may open by itself. */
export const isUserBusy = (): boolean =>
  !!document.activeElement?.matches('input, textarea, [contenteditable]') ||
  !!document.querySelector(`${others.join()}, ion-menu.show-menu`);
