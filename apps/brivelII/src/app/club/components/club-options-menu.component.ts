/*
 * Builds the menu from two lists, one for members and one for administrators, and closes with the
 * option that is tapped. Both lists are computed from the `menu` signal, and the first also from
 * the person's rights, so they change while the menu is open. Acting on the option is left to the
 * opener.
 */
import { Component, computed, inject, input, type Signal } from '@angular/core';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { RightsService } from '@app/session/data/rights.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { usesMatchReports } from '@common/site-pages';
import { TranslatePipe } from '@ngx-translate/core';
import type { ClubMenu, ClubOption } from '../club.screens';

/** The menu of the club's page. Closes with the selected option. */
@Component({
  selector: 'app-club-options-menu',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list lines="full">
      @for (option of memberOptions(); track option) {
        <ion-item button [detail]="false" (click)="close(option)">
          <ion-icon slot="start" [name]="icons[option]" />
          <ion-label>{{ 'clubPage.options.' + option | translate }}</ion-label>
        </ion-item>
      }
      @for (option of adminOptions(); track option) {
        <ion-item button [detail]="false" [class.first]="$first" (click)="close(option)">
          <ion-icon slot="start" [name]="icons[option]" />
          <ion-label>{{ 'clubPage.options.' + option | translate }}</ion-label>
          @if (option === 'matchReports') {
            <span
              slot="end"
              role="img"
              class="dot"
              [class.on]="areReportsActive()"
              [attr.aria-label]="(areReportsActive() ? 'clubPage.on' : 'clubPage.off') | translate"
            ></span>
          }
        </ion-item>
      }
    </ion-list>
  `,
  styles: `
    .first {
      border-block-start: 6px solid var(--page);
    }
    .dot {
      inline-size: 12px;
      block-size: 12px;
      border-radius: 50%;
      box-shadow: inset 0 0 0 2.5px var(--no);
    }
    .dot.on {
      background: var(--yes);
      box-shadow: none;
    }
  `,
})
export class ClubOptionsMenuComponent extends ModalScreen<ClubOption> {
  /**
   * The options of the menu. This is a signal because the person's rights may still be loading when the menu opens, and
   * more options appear with them.
   */
  readonly menu = input.required<Signal<ClubMenu>>();
  /**
   * The first call reads the input, and the second reads the signal inside it. Both are tracked,
   * so a change to either updates the menu.
   */
  private readonly menuData = computed(() => this.menu()());

  private readonly rights = inject(RightsService).rights;
  /** Whether to show the link to the list of members. Wide screens have a tab for it instead. */
  private readonly showMembers = computed(() => this.isMobile && this.rights().isManager);
  /**
   * `showMembers` above uses this field before it is assigned. That works because a computed runs
   * its function when it is first read, not when it is created.
   */
  private readonly isMobile = inject(ResolutionService).isMobileResolution;

  /**
   * The `Record` type demands an icon for each option, so a new `ClubOption` doesn't compile
   * without one. It also needs a text under "clubPage.options.", because the template builds that
   * key from the option.
   */
  protected readonly icons: Record<ClubOption, string> = {
    fixtures: 'calendar-outline',
    members: 'people-outline',
    explainClubDocs: 'folder-open-outline',
    clubDocs: 'folder-outline',
    newArticle: 'create-outline',
    pages: 'documents-outline',
    matchReports: 'newspaper-outline',
    teams: 'shirt-outline',
    competitions: 'trophy-outline',
  };
  /**
   * The order of the pushes is the order on the screen, and the fixtures are there in any case. A
   * manager on a small screen with `showClubDocs` gets fixtures, members and clubDocs.
   */
  protected readonly memberOptions = computed(() => {
    const { showExplainClubDocs, showClubDocs } = this.menuData();
    const options: ClubOption[] = ['fixtures'];
    if (this.showMembers()) {
      options.push('members');
    }
    if (showExplainClubDocs) {
      options.push('explainClubDocs');
    }
    if (showClubDocs) {
      options.push('clubDocs');
    }
    return options;
  });
  /**
   * `showAdmin` takes precedence: when it is false, the list is empty even if `adminOptions` has
   * entries. The thick line above the first administrator option then disappears too.
   */
  protected readonly adminOptions = computed(() =>
    this.menuData().showAdmin ? this.menuData().adminOptions : [],
  );
  /**
   * Decides the dot beside the match reports: filled when they are on, a ring when they are off.
   * The label for screen readers follows the same value.
   */
  protected readonly areReportsActive = computed(() => usesMatchReports(this.menuData().currentClub));
}
