import { inject, Service } from '@angular/core';
import { type CanActivate, Router, type UrlTree } from '@angular/router';
import { isWaiting } from '@common/members';
import { combineLatest, filter, map, type Observable, of, switchMap, take } from 'rxjs';
import { EventPublishService } from '../data/event-publish.service';
import { UserAccountService } from '../data/user-account.service';

/** Sends members whom the club hasn't accepted yet to the waiting page. */
@Service()
export class WaitingRoomGuard implements CanActivate {
  private readonly publishing = inject(EventPublishService);
  private readonly router = inject(Router);
  private readonly account = inject(UserAccountService);

  canActivate(): Observable<boolean | UrlTree> {
    return this.isAutomatedVisitor().pipe(
      switchMap((isAutomated) => (isAutomated ? of(true) : this.isAcceptedMember())),
      take(1),
    );
  }

  private isAcceptedMember(): Observable<boolean | UrlTree> {
    return this.account.member.pipe(
      filter((member) => !!member),
      filter(({ address }) => !!address),
      map((member) => !isWaiting(member) || this.router.parseUrl('/club/waiting')),
    );
  }

  /**
   * Whether an automated browser is making a picture of the page. The address alone doesn't prove it, or a waiting
   * member could use it to get in.
   */
  private isAutomatedVisitor(): Observable<boolean> {
    return combineLatest([this.account.isAuthenticated, this.account.observeNativeStorage()]).pipe(
      take(1),
      map(([isAuthenticated, storedDetails]) => {
        const isNobodySignedIn = !isAuthenticated && !storedDetails;
        const isVisitor = isNobodySignedIn || this.account.isAutomatedBrowser;
        const looksAutomated = this.publishing.showPuppet();
        return isVisitor && looksAutomated;
      }),
    );
  }
}
