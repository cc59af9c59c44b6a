/*
 * Opens the competitions screen in a side panel for the given user. It keeps no state of its own
 * and ignores what the screen returns.
 */
import { inject, Service } from '@angular/core';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import type { CurrentUser } from '@common/wire/session';
import { competitions } from '../club.screens';

@Service()
export class CompUtilsService {
  private readonly modals = inject(ModalService);

  /** Opens the club's competitions. Resolves when they are closed. */
  async manage(currentUser: CurrentUser): Promise<void> {
    await this.modals.open(competitions, { currentUser }, sidePanel);
  }
}
