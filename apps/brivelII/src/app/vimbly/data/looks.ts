import { type ModalStyle, bottomSheet } from '@app/shared/modal.service';

/** A modal that opens from the bottom and fills nearly the whole screen. A tap outside doesn't close it. */
export const tallSheet: ModalStyle = {
  ...bottomSheet,
  cssClass: 'bottom-sheet fullHeight',
  backdropDismiss: false,
};
