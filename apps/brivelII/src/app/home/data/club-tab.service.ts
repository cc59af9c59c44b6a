import { computed, inject, Injectable } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { StoredLabelsService } from '@app/session/data/stored-labels.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { isInCurrentSeason, isLive } from '@common/members';

/** Whether the club has more to show than one team, whose page else stands in the place of its own. */
@Injectable({ providedIn: 'root' })
export class ClubTabService {
  private readonly account = inject(UserAccountService);
  private readonly user = toSignal(this.account.currentUser, { requireSync: true });
  private readonly club = toSignal(this.account.clubService.currentClub, { requireSync: true });
  private readonly labels = toSignal(inject(StoredLabelsService).labels);

  /** False until the club's teams are known. */
  readonly isKnown = computed(() => !!this.labels());
  readonly showClub = computed(() => {
    const teams = this.labels()?.filter(
      (label) => label.displayTeam && isLive(label) && isInCurrentSeason(label),
    );
    const hasDocuments = !!this.club().clientSettings?.customise?.clubDocuments;
    // Until the teams are known, the tab stands for the club, so that it doesn't jump in most clubs.
    return !teams?.length || teams.length > 1 || hasDocuments || !!this.user().isSupportUser;
  });
}
