import { inject, Service } from '@angular/core';
import { ModalService } from '@app/shared/modal.service';
import type { Branding } from '@common/wire/club';
import { type BrandColour, colourScan } from '../settings.screens';

/** Lets people choose colours with the camera, for example from a shirt. */
@Service()
export class ColourScanService {
  private readonly modals = inject(ModalService);

  /** Returns the selected colours, or undefined if the person cancels. */
  go(
    branding: Branding,
    whichColour: BrandColour,
    allowHighlightContrast = false,
  ): Promise<Branding | undefined> {
    const inputs = { branding, whichColour, allowHighlightContrast };
    return this.modals.open(colourScan, inputs, { cssClass: 'modal-fullscreen' });
  }
}
