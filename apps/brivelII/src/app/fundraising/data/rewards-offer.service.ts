import { inject, Service } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { Environment } from '@common/environment';
import { isAdultMember } from '@common/members';
import { isRaisingMoney, rewardsSettingsOf } from '@common/rewards';
import type { ClubRecord } from '@common/wire/session';
import { Platform } from '@ionic/angular/platform';
import { catchError, combineLatest, distinctUntilChanged, map, type Observable, of, switchMap } from 'rxjs';
import { RewardsService } from './rewards.service';

/** Decides where the app shows the rewards. */
@Service()
export class RewardsOfferService {
  private readonly account = inject(UserAccountService);
  private readonly userActions = inject(UserActionService);
  private readonly platform = inject(Platform);
  private readonly rewards = inject(RewardsService);

  /** Whether the user may be asked to take part. Children aren't asked to shop or to play in a lottery. */
  readonly canTakePart: Observable<boolean> = this.account.member.pipe(
    map((member) => !!member && isAdultMember(member)),
    distinctUntilChanged(),
  );

  /** Whether the menu shows the rewards. On Android, only some clubs have them. */
  readonly isOfferedInMenu: Observable<boolean> = combineLatest([
    this.account.clubService.currentClub,
    this.canTakePart,
  ]).pipe(
    map(([club, canTakePart]) => canTakePart && this.isOfferedByClub(club)),
    distinctUntilChanged(),
  );

  /** Whether the home page invites the user to the rewards. It does so until they join or dismiss the invitation. */
  readonly isOfferedOnHome: Observable<boolean> = combineLatest([
    this.isOfferedInMenu,
    this.account.clubService.currentClub.pipe(map(({ club }) => club)),
    this.account.member.pipe(map((member) => member?.userAccountId ?? 0)),
    this.userActions.hasAction('dismissedBrivelRewardsAdvert').pipe(map((dismissed) => dismissed === false)),
  ]).pipe(
    distinctUntilChanged((previous, current) => String(previous) === String(current)),
    switchMap(([isOfferedInMenu, , userAccountId, isNotDismissed]) => {
      const canInvite = isOfferedInMenu && isNotDismissed && userAccountId;
      return canInvite ? this.hasNotJoined(userAccountId) : of(false);
    }),
  );

  private isOfferedByClub(club: ClubRecord): boolean {
    const isOfferedOnDevice =
      !this.platform.is('android') || Environment.rewards.androidClubs.includes(club.club);
    return isOfferedOnDevice && isRaisingMoney(rewardsSettingsOf(club));
  }

  /** Emits false if the request fails, so that there is no invitation. */
  private hasNotJoined(userAccountId: number): Observable<boolean> {
    return this.rewards.getKindredUser(userAccountId).pipe(
      map(({ hasKindred }) => !hasKindred),
      catchError(() => of(false)),
    );
  }
}
