import { computed, inject, Service } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { StoredLabelsService } from '@app/session/data/stored-labels.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { isInCurrentSeason, isLive } from '@common/members';

/** Decides whether there is a tab for the club. If the club has only one team, its page takes this place. */
@Service()
export class ClubTabService {
  private readonly account = inject(UserAccountService);
  private readonly user = toSignal(this.account.currentUser, { requireSync: true });
  private readonly club = toSignal(this.account.clubService.currentClub, { requireSync: true });
  private readonly labels = toSignal(inject(StoredLabelsService).labels);

  /** Whether the club's teams are loaded. */
  readonly areTeamsLoaded = computed(() => !!this.labels());
  readonly showClub = computed(() => {
    const teams = this.labels()?.filter(
      (label) => label.displayTeam && isLive(label) && isInCurrentSeason(label),
    );
    // Until the teams are known, show the club's tab, because most clubs have several teams.
    const hasOneTeam = teams?.length === 1;
    const hasDocuments = !!this.club().clientSettings?.customise?.clubDocuments;
    return !hasOneTeam || hasDocuments || !!this.user().isSupportUser;
  });
}
