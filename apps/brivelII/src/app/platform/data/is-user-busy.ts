const DIALOGS = ['ion-alert', 'ion-popover', 'ion-action-sheet'];
const OPEN_DIALOGS = DIALOGS.map((dialog) => `${dialog}:not(.overlay-hidden)`).join();

/** Whether the person is typing, or has a dialog or menu open. Then nothing else should open by itself. */
export function isUserBusy(): boolean {
  const isTyping = !!document.activeElement?.matches('input, textarea, [contenteditable]');
  const hasOpenDialog = !!document.querySelector(`${OPEN_DIALOGS}, ion-menu.show-menu`);
  return isTyping || hasOpenDialog;
}
