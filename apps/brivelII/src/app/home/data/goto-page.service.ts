import { inject, Injector, Service } from '@angular/core';
import { Router } from '@angular/router';
import { AREA_SLOTS, type AreaActions } from '@app/area-slots';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { inAppPath } from '@app/platform/data/urls';
import { LogOutService } from '@app/session/data/log-out.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService } from '@app/shared/modal.service';
import { NavController } from '@ionic/angular/nav-controller';
import { achievements, changeClub } from '../home.screens';
import { MemberPageService } from './member-page.service';
import { hasPage } from './tabs';

/** The target of a link in a text, a search result or a menu. */
export interface PageLink {
  /** An action instead of a page, such as "startChat", "addEvent" or "switchClub". */
  funcName?: string;
  /** An action for wide screens. Phones open the page `appPath` instead. */
  funcNameDesktop?: string;
  funcData?: unknown;
  appPath?: string;
  desktopPath?: string;
}

type Action = (data?: unknown) => Promise<unknown>;

/**
 * Opens pages and actions by their name. For texts from people or the server, call `canOpen` first, because the page may
 * not exist.
 */
@Service()
export class GotoPageService {
  private readonly account = inject(UserAccountService);
  private readonly injector = inject(Injector);
  private readonly members = inject(MemberPageService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly logOut = inject(LogOutService);
  private readonly resolution = inject(ResolutionService);
  private readonly router = inject(Router);
  private readonly slots = inject(AREA_SLOTS);

  private readonly homeActions: Record<string, Action> = {
    achievements: () => this.modals.open(achievements, {}),
    doRefresh: () => this.account.reinit(),
    switchClub: (club) => this.modals.open(changeClub, typeof club === 'string' ? { newClub: club } : {}),
    logout: () => this.logOut.logout(),
    myProfile: () => this.members.open(this.account.getCurrentUser().userAccountId),
  };

  canOpen(link: PageLink): boolean {
    return !!this.findAction(link) || !!this.findPath(link);
  }

  async open(link: PageLink): Promise<void> {
    const action = this.findAction(link);
    const path = this.findPath(link);
    if (action) {
      await action(link.funcData);
    } else if (path) {
      await this.navigation.navigateForward(path);
    } else {
      console.warn('This link leads nowhere', link);
    }
  }

  private findAction({ funcName, funcNameDesktop }: PageLink): Action | undefined {
    const desktopName = this.resolution.isMobileResolution ? undefined : funcNameDesktop;
    const name = funcName || desktopName || '';
    if (Object.hasOwn(this.homeActions, name)) return this.homeActions[name];
    if (name === 'support') return this.findSupportAction();

    const areaActions = this.slots
      .flatMap(({ actions }) => actions ?? [])
      .find((actions) => Object.hasOwn(actions, name));
    if (!areaActions) return undefined;

    // The area has to check the data, because it can come from any text.
    const action = areaActions[name as keyof AreaActions] as (
      app: Injector,
      data: unknown,
    ) => Promise<unknown>;
    return (data) => action(this.injector, data);
  }

  private findSupportAction(): Action | undefined {
    const openSupportChat = this.slots.find(({ support }) => support)?.support;
    if (!openSupportChat) return undefined;

    return () => openSupportChat(this.injector);
  }

  /** Returns the path of a link in the app, or undefined if there is no such page. */
  private findPath({ appPath = '', desktopPath = '' }: PageLink): string | undefined {
    const isWideScreen = !this.resolution.isMobileResolution;
    const path = inAppPath(isWideScreen && desktopPath ? desktopPath : appPath);
    if (!path) return undefined;

    const pageName = /^\/app\/([^?#]+)/.exec(path)?.[1];
    const isMissing = !!pageName && !hasPage(pageName, this.router.config);
    return isMissing ? undefined : path;
  }
}
