/*
 * Compares each list of clubs with the one before, and a second later introduces a club that has
 * been added. The subscription starts in the constructor, so nothing is noticed until the service
 * is injected.
 */
import { inject, Injectable } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService, sheet } from '@app/shared/modal.service';
import type { ClubRecord } from '@common/wire/session';
import { newClubPrompt } from '../club.screens';

/** Notices that somebody else put the person into another club. */
@Injectable({ providedIn: 'root' })
export class NewClubService {
  private readonly account = inject(UserAccountService);
  private readonly modals = inject(ModalService);
  private known?: { userAccountId: number; codes: Set<string> };

  constructor() {
    this.account.clubService.clubsSubscriber.subscribe((clubs) => this.compare(clubs));
  }

  private compare(clubs: ClubRecord[]): void {
    const { userAccountId } = this.account.getCurrentUser();
    // The codes of another account are no basis for comparison. After a change of account, the
    // first list is only remembered.
    const before = this.known?.userAccountId === userAccountId ? this.known.codes : undefined;
    this.known = { userAccountId, codes: new Set(clubs.map(({ club }) => club)) };
    // An empty earlier list counts as none, so a first club brings no prompt. From {a} to [a, b],
    // b is introduced.
    const added = before?.size && clubs.find(({ club }) => !before.has(club));
    // Who makes or joins a club is led there anyway.
    if (added) setTimeout(() => void this.introduce(added), 1000);
  }

  private async introduce(club: ClubRecord): Promise<void> {
    // Checked after the delay, when the person may have arrived there.
    const isThere = this.account.clubService.getCurrentClub().club === club.club;
    if (!isThere && location.pathname.startsWith('/app'))
      await this.modals.open(newClubPrompt, { club }, sheet);
  }
}
