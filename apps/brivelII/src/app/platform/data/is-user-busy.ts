const OPEN_DIALOGS = ['ion-alert', 'ion-popover', 'ion-action-sheet'].map(
  (name) => `${name}:not(.overlay-hidden)`,
);

/** Whether the person is typing, or has a dialog or menu open. Then nothing else should open by itself. */
export const isUserBusy = (): boolean =>
  !!document.activeElement?.matches('input, textarea, [contenteditable]') ||
  !!document.querySelector(`${OPEN_DIALOGS.join()}, ion-menu.show-menu`);
