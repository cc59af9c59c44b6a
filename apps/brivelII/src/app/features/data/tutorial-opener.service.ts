import { inject, Injectable } from '@angular/core';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { featurePage } from '../features.screens';

/** Opens the help page of a feature over whatever is shown. */
@Injectable({ providedIn: 'root' })
export class TutorialOpenerService {
  private readonly modals = inject(ModalService);

  /** `key1` names the feature, `key2` the tab to begin with. */
  async openTutorial(key1: string, key2: string): Promise<void> {
    await this.modals.open(featurePage, { key1, key2, directModal: true }, sidePanel);
  }
}
