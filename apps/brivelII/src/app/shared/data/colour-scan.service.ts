import { inject, Service } from '@angular/core';
import type { Branding } from '@common/wire/club';
import { ModalService } from '../modal.service';

export type BrandColour = 'bgColor' | 'textColor' | 'highlight' | 'highlightContrast';

/** Lets people choose colours with the camera, for example from a shirt. */
@Service()
export class ColourScanService {
  private readonly modals = inject(ModalService);

  /** Returns the selected colours, or undefined if the person cancels. */
  async go(
    branding: Branding,
    whichColour: BrandColour,
    { allowHighlightContrast = false } = {},
  ): Promise<Branding | undefined> {
    const inputs = { branding, whichColour, allowHighlightContrast };
    const { colourScan } = await import('@app/settings/settings.screens');
    return this.modals.open(colourScan, inputs, { cssClass: 'modal-fullscreen' });
  }
}
