import { inject, Service } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { bottomSheet, ModalService } from '@app/shared/modal.service';
import { delay } from 'rxjs';
import { newClubPrompt } from '../club.screens';

/** Introduces a club when somebody else has added the person to it. */
@Service()
export class NewClubPromptService {
  constructor() {
    const account = inject(UserAccountService);
    const modals = inject(ModalService);
    // People who create or join a club are taken there automatically. Wait a moment, to find out whether this is such a
    // case.
    account.newClub.pipe(delay(1000)).subscribe((club) => {
      const isCurrentClub = account.clubService.getCurrentClub().club === club.club;
      const isInApp = location.pathname.startsWith('/app');
      if (isInApp && !isCurrentClub) {
        void modals.open(newClubPrompt, { club }, bottomSheet);
      }
    });
  }
}
