/*
 * Opens team pages in one of two ways: pushed onto the nav element of a visible club page, or as a
 * routed page. The public open methods import their screen loader on demand and hand a path, the
 * loader and the inputs to `openPage`. That method tries the push first and falls back to the
 * route when the push reports false. A routed page gets no inputs from here, only what its path
 * holds, such as the team's id.
 */
import { inject, Service, type Type } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import type { PageLoader } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import type { ContactLabel } from '@common/wire/contacts';
import { NavController } from '@ionic/angular/nav-controller';

/** Opens pages of teams. On wide screens, they appear beside the dashboard. */
@Service()
export class TeamPagesService {
  private readonly clubs = inject(ClubService);
  private readonly labels = inject(ContactLabelService);
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);
  private readonly toasts = inject(ToastService);

  async openTeam(contactLabel: ContactLabel): Promise<void> {
    const path = `club/team/${contactLabel.contactLabelId}`;
    const { teamPage } = await import('@app/team/team.screens');
    await this.openPage(path, teamPage, { contactLabel, currentClub: this.clubs.getCurrentClub() });
  }

  /**
   * The id is looked up in the current labels first, because `openTeam` needs the whole label as
   * an input for the page. An id that isn't in that list ends with a toast, and no page opens.
   */
  async openTeamById(contactLabelId: number): Promise<void> {
    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    const team = labels.find((label) => label.contactLabelId === contactLabelId);
    if (team) {
      await this.openTeam(team);
    } else {
      await this.toasts.presentToast('clubPage.teamError');
    }
  }

  async openTeamList(): Promise<void> {
    const { teamsList } = await import('@app/team/team.screens');
    await this.openPage('club/teams', teamsList, { currentClub: this.clubs.getCurrentClub() });
  }

  async openAllTeams(): Promise<void> {
    const { allTeams } = await import('@app/team/team.screens');
    await this.openPage('club/allTeams', allTeams, {});
  }

  private async openPage<Inputs extends object>(
    path: string,
    loadPage: PageLoader<Inputs> | undefined,
    inputs: Inputs,
  ): Promise<void> {
    // Without a loader, the push is skipped and the route is used. An error thrown while the page
    // loads or is pushed isn't caught here, so it reaches the caller instead of leading to the
    // route.
    const isOpened = !!loadPage && (await this.pushOnClubPage(loadPage, inputs));
    if (!isOpened) {
      await this.navigation.navigateForward(`/app/${path}`);
    }
  }

  /**
   * Opens a page above the club's page. Returns false on phones and if the club's page isn't visible, so that the
   * caller can open it in another way.
   */
  async pushOnClubPage(loadPage: () => Promise<Type<unknown>>, inputs: object): Promise<boolean> {
    // Both checks come before `loadPage`, so the page's code isn't loaded for a push that can't
    // happen.
    if (this.resolution.isMobileResolution) return false;

    const clubPageStack = findVisibleClubPageStack();
    if (!clubPageStack) return false;

    const page = await loadPage();
    const isOpened = await clubPageStack.push(page, inputs);
    if (!isOpened) return false;

    // This has to follow the push, because `getActive` must find the new page and not the one
    // below it.
    await this.closeWithBackButton(clubPageStack);
    return true;
  }

  /** Makes the browser's back button close this page first, instead of leaving the dashboard. */
  private async closeWithBackButton(stack: HTMLIonNavElement): Promise<void> {
    const openedPage = await stack.getActive();
    const pageElement = openedPage?.element;
    if (!pageElement) return;

    // `BrowserBackService` listens for this event, and calls the function `close` of the element.
    Object.assign(pageElement, { close: () => stack.pop() });
    // `close` is attached before the event is sent, so a listener can already use it. The event
    // bubbles so that listeners further up in the document receive it.
    pageElement.dispatchEvent(new CustomEvent('pageCovered', { bubbles: true }));
  }
}

function findVisibleClubPageStack(): HTMLIonNavElement | undefined {
  const stacks = [...document.querySelectorAll<HTMLIonNavElement>('.clubBase')];
  // Several stacks can be in the document at once. One that isn't displayed measures 0 by 0 and is
  // skipped, and the first with both a width and a height is taken.
  return stacks.find(({ offsetWidth, offsetHeight }) => offsetWidth && offsetHeight);
}
