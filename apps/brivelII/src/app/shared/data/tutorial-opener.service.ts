import { inject, Service } from '@angular/core';
import { ModalService, sidePanel } from '../modal.service';

/** Opens a help page in a modal. */
@Service()
export class TutorialOpenerService {
  private readonly modals = inject(ModalService);

  /** Opens the help page of the feature `key1` at the tab `key2`. */
  async openTutorial(key1: string, key2: string): Promise<void> {
    const { featurePage } = await import('@app/features/features.screens');
    await this.modals.open(featurePage, { key1, key2, directModal: true }, sidePanel);
  }
}
