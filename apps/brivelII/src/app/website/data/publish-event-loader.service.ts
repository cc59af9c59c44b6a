/*
 * Keeps at most one event modal on show when events are loaded one after another. Each load closes
 * the previous modal, waits until its promise has settled, and opens the next one only if the
 * publishing service still asks for it.
 */
import { inject, Service } from '@angular/core';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { ModalService } from '@app/shared/modal.service';
import { ModalController } from '@ionic/angular/modal-controller';
import { type OpenEvent, publishEvent } from '../website.screens';

const MODAL_ID = 'publish-event';

/** Shows an event as it appears on the club's website, for the automated browser that makes a picture of it. */
@Service()
export class PublishEventLoaderService {
  private readonly modalController = inject(ModalController);
  private readonly modals = inject(ModalService);
  private readonly publishing = inject(EventPublishService);
  private openModal?: Promise<void>;

  showPuppet(): boolean {
    return this.publishing.showPuppet();
  }

  async loadPublishEvent(openEvent: OpenEvent): Promise<void> {
    if (this.openModal) {
      await this.modalController.dismiss(undefined, undefined, MODAL_ID);
      await this.openModal;
    }
    if (!this.showPuppet()) return;

    const modalOptions = { id: MODAL_ID, cssClass: 'publishEvent', animated: false };
    // The stored promise includes this clean-up, so whoever awaits it continues after the field is
    // cleared, and a modal opened next isn't forgotten.
    this.openModal = this.modals.open(publishEvent, { openEvent }, modalOptions).finally(() => {
      this.openModal = undefined;
    });
  }
}
