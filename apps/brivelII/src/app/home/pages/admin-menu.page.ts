/*
 * Offers administrators two fixed lists of tools, together with the current club and a count of
 * completed achievements. The lists are plain data: an entry carries its link, and a tap hands
 * this link to `open`, which closes the menu and passes it on to `GotoPageService`. The menu
 * itself doesn't need to know whether a tool is a page or a function.
 */
import { Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { AchievementsService } from '../data/achievements.service';
import { GotoPageService, type PageLink } from '../data/goto-page.service';

interface AdminMenuEntry {
  label: string;
  icon: string;
  /**
   * Either an address in `appPath` or the name of a function in `funcName`, as the lists below
   * show.
   */
  link: PageLink;
}

/** The tools with a large button at the top. */
const quickTools: AdminMenuEntry[] = [
  { label: 'adminMenu.addMembers', icon: 'person-add-outline', link: { funcName: 'addContact' } },
  { label: 'adminMenu.startChat', icon: 'chatbubbles-outline', link: { funcName: 'startChat' } },
  { label: 'adminMenu.addEvents', icon: 'calendar-outline', link: { funcName: 'addEvent' } },
  { label: 'adminMenu.supportChat', icon: 'help-buoy-outline', link: { funcName: 'support' } },
];
/**
 * The remaining tools, in the order of this array.
 */
const otherTools: AdminMenuEntry[] = [
  { label: 'adminMenu.members', icon: 'people-outline', link: { appPath: '/app/contacts' } },
  {
    label: 'adminMenu.notify',
    icon: 'megaphone-outline',
    link: { funcName: 'sendNotifications' },
  },
  { label: 'adminMenu.charge', icon: 'wallet-outline', link: { funcName: 'quickLinks' } },
  { label: 'adminMenu.fine', icon: 'cash-outline', link: { funcName: 'fineMember' } },
  { label: 'adminMenu.products', icon: 'pricetags-outline', link: { appPath: '/app/manage/products' } },
  { label: 'adminMenu.accounts', icon: 'card-outline', link: { appPath: '/app/manage/accounts/manage' } },
  { label: 'adminMenu.manageClub', icon: 'shield-outline', link: { appPath: '/app/manage' } },
  { label: 'adminMenu.customiseApp', icon: 'brush-outline', link: { funcName: 'appDesign' } },
  { label: 'demos.open', icon: 'play-circle-outline', link: { funcName: 'demos' } },
  { label: 'adminMenu.helpCenter', icon: 'book-outline', link: { appPath: '/app/features' } },
];

/** A menu with the tools that administrators use most. It can be opened from every tab. */
@Component({
  selector: 'app-admin-menu-modal',
  imports: [ionic, ModalHeadComponent, ClubCrestComponent, TranslatePipe],
  templateUrl: './admin-menu.page.html',
  styleUrl: './admin-menu.page.css',
})
export class AdminMenuModalComponent extends ModalScreen<void> {
  private readonly pageOpener = inject(GotoPageService);

  /**
   * `requireSync` keeps undefined out of the type, but it throws if `currentClub` has no value at
   * the moment of subscription. The menu therefore needs a current club before it opens.
   */
  protected readonly club = toSignal(inject(UserAccountService).clubService.currentClub, {
    requireSync: true,
  });
  /**
   * The template can only read members of the class, so the constants are repeated here as fields.
   */
  protected readonly quickTools = quickTools;
  protected readonly otherTools = otherTools;
  private readonly achievements = toSignal(inject(AchievementsService).achievements, { initialValue: [] });
  /**
   * With three achievements of which two are completed, this gives `done` 2 and `all` 3. Until the
   * service emits, both are 0, so a percentage made from them must allow for a total of 0.
   */
  protected readonly achievementCounts = computed(() => ({
    done: this.achievements().filter(({ completed }) => completed).length,
    all: this.achievements().length,
  }));

  protected async open(link: PageLink): Promise<void> {
    // Close first, so that the menu doesn't cover the page or modal that the link opens.
    await this.close();
    await this.pageOpener.open(link);
  }
}
