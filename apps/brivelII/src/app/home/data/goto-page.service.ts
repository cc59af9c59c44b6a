import { inject, Injectable, Injector } from '@angular/core';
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
 * Opens pages and actions by their name. For texts from people or the server, call `leads` first, because the page may
 * not exist.
 */
@Injectable({ providedIn: 'root' })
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

  private readonly own: Record<string, Action> = {
    achievements: () => this.modals.open(achievements, {}),
    doRefresh: () => this.account.reinit(),
    switchClub: (club) => this.modals.open(changeClub, typeof club === 'string' ? { newClub: club } : {}),
    logout: () => this.logOut.logout(),
    myProfile: () => this.members.open(this.account.getCurrentUser().userAccountId),
  };

  leads(link: PageLink): boolean {
    return !!this.actionOf(link) || !!this.pathOf(link);
  }

  async open(link: PageLink): Promise<void> {
    const action = this.actionOf(link);
    const path = this.pathOf(link);
    if (action) {
      await action(link.funcData);
    } else if (path) {
      await this.navigation.navigateForward(path);
    } else {
      console.warn('This link leads nowhere', link);
    }
  }

  private actionOf({ funcName, funcNameDesktop }: PageLink): Action | undefined {
    const name = funcName || (!this.resolution.isMobileResolution && funcNameDesktop) || '';
    if (Object.hasOwn(this.own, name)) return this.own[name];
    for (const { actions, support } of this.slots) {
      if (name === 'support' && support) return () => support(this.injector);
      if (!actions || !Object.hasOwn(actions, name)) continue;
      // The area has to check the data, because it can come from any text.
      const action = actions[name as keyof AreaActions] as (app: Injector, data: unknown) => Promise<unknown>;
      return (data) => action(this.injector, data);
    }
    return undefined;
  }

  private pathOf({ appPath = '', desktopPath = '' }: PageLink): string | undefined {
    const path = inAppPath((!this.resolution.isMobileResolution && desktopPath) || appPath);
    const page = /^\/app\/([^?#]+)/.exec(path ?? '')?.[1];
    return path && (!page || hasPage(page, this.router.config)) ? path : undefined;
  }
}
