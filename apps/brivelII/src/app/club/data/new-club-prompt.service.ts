import { inject, Injectable } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { bottomSheet, ModalService } from '@app/shared/modal.service';
import { delay } from 'rxjs';
import { newClubPrompt } from '../club.screens';

/** Introduces a club that somebody else put the person into. */
@Injectable({ providedIn: 'root' })
export class NewClubPromptService {
  constructor() {
    const account = inject(UserAccountService);
    const modals = inject(ModalService);
    // Who makes or joins a club is led there by then.
    account.newClub.pipe(delay(1000)).subscribe((club) => {
      const isThere = account.clubService.getCurrentClub().club === club.club;
      if (!isThere && location.pathname.startsWith('/app')) {
        void modals.open(newClubPrompt, { club }, bottomSheet);
      }
    });
  }
}
