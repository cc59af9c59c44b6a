import { inject, Injectable } from '@angular/core';
import { ModalService } from '@app/shared/modal.service';
import type { Branding } from '@common/wire/club';
import { type BrandColour, colourScan } from '../settings.screens';

/** Takes colours from the real world, such as a shirt. */
@Injectable({ providedIn: 'root' })
export class ColourScanService {
  private readonly modals = inject(ModalService);

  /** Answers the colours, or nothing when the person turned back. */
  go(
    branding: Branding,
    whichColour: BrandColour,
    allowHighlightContrast = false,
  ): Promise<Branding | undefined> {
    const inputs = { branding, whichColour, allowHighlightContrast };
    return this.modals.open(colourScan, inputs, { cssClass: 'modal-fullscreen' });
  }
}
