import { type ModalStyle, bottomSheet } from '@app/shared/modal.service';

/** From the foot of the screen, nearly as high as it. Only its own buttons close it. */
export const tallSheet: ModalStyle = {
  ...bottomSheet,
  cssClass: 'bottom-sheet fullHeight',
  backdropDismiss: false,
};
