import { inject, Service } from '@angular/core';
import { Router } from '@angular/router';
import { inAppPath } from '@app/platform/data/urls';
import { NavController } from '@ionic/angular/nav-controller';
import { ClubService } from './club.service';

/** The pages for signing in, which the app leaves after the sign-in. Pages to create or join a club stay open. */
const signInPages = /^\/(welcome(?!\/(create|joinTeam))|doQR)/;
/**
 * Pages that don't open again after the sign-in, because they are for visitors. "events/register" is something else: the
 * list of people who came to an event.
 */
const visitorPages = /(?<!events\/)register|registrationForm|login|resetPassword|forgot|accessDenied|resume/;

/**
 * The pages for people who aren't in a club: those to create or join one, and public pages. If they open another page,
 * they are sent to the one that creates a club.
 */
export const pagesWithoutClub =
  /^\/(welcome\/(create|joinTeam)|club\/(register|team)|teamCode|kestro|features|fundraising\/forecast|bweb)/;
export const forwardNavigation = { replaceUrl: true, animationDirection: 'forward' } as const;

interface CompletedSignIn {
  opensNextPage: boolean;
  /** True if the person has just joined a club, which shows them its own pages first. */
  hasJustRegistered: boolean;
  /** The code of the club that has sent the link with which the person opened the app, or an empty text. */
  invitingClub: string;
}

/** Opens the page that a person wanted before they had to sign in. */
@Service()
export class PageAfterSignInService {
  private readonly clubs = inject(ClubService);
  private readonly navigation = inject(NavController);
  private readonly router = inject(Router);

  /** Leaves a page that somebody can't use without a club, or the page on which they have signed in. */
  leaveUnsuitablePage(signIn: CompletedSignIn): void {
    const { pathname } = location;
    const hasNoClub = !this.clubs.getClubs().length && !signIn.hasJustRegistered;
    const needsClub = !pagesWithoutClub.test(pathname);
    const isOnSignInPage = signInPages.test(pathname);
    if (hasNoClub && needsClub) {
      void this.navigation.navigateRoot('/welcome/create', forwardNavigation);
    } else if (signIn.opensNextPage && isOnSignInPage) {
      void this.openPageAfterSignIn(signIn);
    }
  }

  /** Opens the page that the person wanted before they had to sign in, or else home. */
  private async openPageAfterSignIn({ hasJustRegistered, invitingClub }: CompletedSignIn): Promise<void> {
    const { returnUrl } = this.router.routerState.snapshot.root.queryParams;
    const wantedPage = inAppPath(returnUrl);
    const isForMembers = !!wantedPage && !visitorPages.test(wantedPage);
    if (isForMembers) {
      await this.navigation.navigateRoot(wantedPage, forwardNavigation);
    } else if (!hasJustRegistered) {
      const { club } = this.clubs.getCurrentClub();
      const isInInvitingClub = !invitingClub || invitingClub === club;
      // If the address contains a club's code, home tells the person that they aren't in this club.
      const home = isInInvitingClub ? '/' : `/app/dashboard/${encodeURIComponent(invitingClub)}`;
      await this.navigation.navigateRoot(home, forwardNavigation);
    }
  }
}

/**
 * Returns the code of the club that is named in the address, or an empty text. The links in a club's emails lead to the
 * welcome page and name the club.
 */
export function clubOfInvitationLink(): string {
  const { pathname, search } = location;
  if (!pathname.startsWith('/welcome')) return '';

  return new URLSearchParams(search).get('club') ?? '';
}
