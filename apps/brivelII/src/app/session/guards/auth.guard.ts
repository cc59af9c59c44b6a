import { inject, Service } from '@angular/core';
import {
  type ActivatedRouteSnapshot,
  type CanActivate,
  Router,
  type RouterStateSnapshot,
  type UrlTree,
} from '@angular/router';
import { PlatformService } from '@app/platform/data/platform.service';
import { WidgetTypeService } from '@app/platform/data/widget-type.service';
import { combineLatest, map, type Observable, take } from 'rxjs';
import { EventPublishService } from '../data/event-publish.service';
import { signedOutPage } from '../data/signed-out-page';
import { type JustRegistered, UserAccountService } from '../data/user-account.service';

/**
 * Opens a page only for people who are signed in, or whose login details are on the device. Others are sent to the
 * welcome page.
 */
@Service()
export class AuthGuard implements CanActivate {
  /** The pages that somebody who has just joined a club may open. */
  static readonly allowedRegRoutes = [
    'registrationForm/membership',
    'payments',
    '/app/website/render',
    'fundraising/forecast',
    'payments/membership',
    'welcome/joinTeam',
  ];

  private readonly publishing = inject(EventPublishService);
  private readonly platform = inject(PlatformService);
  private readonly router = inject(Router);
  private readonly account = inject(UserAccountService);
  private readonly widget = inject(WidgetTypeService);

  canActivate(route: ActivatedRouteSnapshot, { url }: RouterStateSnapshot): Observable<boolean | UrlTree> {
    return combineLatest([this.account.isAuthenticated, this.account.observeNativeStorage()]).pipe(
      take(1),
      map(([isAuthenticated, storedDetails]) => {
        const { justRegistered } = this.account;
        if (justRegistered) {
          return isAuthenticated
            ? canOpenAfterJoining(justRegistered, url)
            : this.signInAfterJoining(justRegistered);
        }

        const isAutomatedBrowser = this.publishing.showPuppet();
        const canOpen = isAuthenticated || !!storedDetails || isAutomatedBrowser;
        return canOpen || this.redirectVisitor(route, url);
      }),
    );
  }

  private redirectVisitor({ queryParams }: ActivatedRouteSnapshot, url: string): UrlTree {
    const isCalendarWidget = this.widget.getWidgetType() === 'day-cal-brivel-widget';
    if (isCalendarWidget) return this.router.parseUrl('/not-authed');

    this.account.explainSignOutOfTab();
    return this.router.createUrlTree([signedOutPage(this.platform, url)], {
      queryParams: { ...queryParams, returnUrl: url },
    });
  }

  /** Signs in somebody who has just joined a club. The page can open at once. */
  private signInAfterJoining({ uaId, userHash, lastClub = '' }: JustRegistered): true {
    const details = { userAccountId: uaId, userHash, lastClubCode: lastClub, noPushTokens: false };
    const rememberMe = false;
    void this.account.login(details, rememberMe);
    return true;
  }
}

/** Somebody who has just joined a club may only open some pages. */
function canOpenAfterJoining({ from }: JustRegistered, url: string): boolean {
  const [path = ''] = url.split('?');
  const isAllowedPage = AuthGuard.allowedRegRoutes.some((allowedPath) => path.includes(allowedPath));
  const isAddingRelative = from === 'addRelative';
  return isAllowedPage || isAddingRelative;
}
