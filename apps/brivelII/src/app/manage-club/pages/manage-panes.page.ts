import { Component, computed, effect, inject, untracked, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { toolOfUrl } from '@app/home/data/club-tools';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { RightsService } from '@app/session/data/rights.service';
import { ionic } from '@app/shared/ionic';
import { administrationRights } from '@common/rights';
import type { ViewWillEnter, ViewWillLeave } from '@ionic/angular';
import { IonRouterOutlet } from '@ionic/angular/ion-router-outlet';
import { filter, map, startWith } from 'rxjs';
import { ManageClubPage } from './manage-club.page';

/** One of the administration tools. On a wide screen, the list of all tools stands beside it. */
@Component({
  selector: 'app-manage-panes',
  imports: [ionic, ManageClubPage],
  template: `
    <div class="panes open" [class.alone]="!hasTools()">
      <div>
        @if (hasTools()) {
          <app-manage-club class="ion-page" [openToolName]="openToolName()" />
        }
      </div>
      <ion-router-outlet [animated]="false" />
    </div>
  `,
  styles: `
    .alone > :first-child {
      display: none;
    }
  `,
})
export class ManagePanesPage implements ViewWillEnter, ViewWillLeave {
  private readonly router = inject(Router);

  private readonly outlet = viewChild(IonRouterOutlet);
  private readonly toolList = viewChild(ManageClubPage);

  private readonly isTooNarrow = toSignal(inject(ResolutionService).isTooNarrowForTables, {
    requireSync: true,
  });
  private readonly rights = toSignal(inject(RightsService).loadedRights);
  /** Whether to show the list of tools. Managers may open a single tool to write to their team, but have no others. */
  protected readonly hasTools = computed(() => {
    const rights = this.rights();
    return !this.isTooNarrow() && !!rights && administrationRights.some((right) => rights[right]);
  });
  protected readonly openToolName = toSignal(
    this.router.events.pipe(
      filter((event) => event instanceof NavigationEnd),
      map(({ urlAfterRedirects: url }) => url),
      startWith(this.router.url),
      // Payments have lists of their own with such addresses, and open in another tab.
      filter((url) => url.includes('/manage/md/')),
      map(toolOfUrl),
    ),
  );
  private wasLeft = false;

  constructor() {
    effect(() => {
      const tools = this.toolList();
      untracked(() => tools?.ionViewWillEnter());
    });
  }

  ionViewWillEnter(): void {
    if (!this.wasLeft) return;
    this.wasLeft = false;
    this.toolList()?.ionViewWillEnter();
    this.openTool()?.ionViewWillEnter?.();
  }

  ionViewWillLeave(): void {
    this.wasLeft = true;
    this.toolList()?.ionViewWillLeave();
    this.openTool()?.ionViewWillLeave?.();
  }

  /**
   * The open tool. Ionic only tells it about changes within its pane, so this page has to tell it when the whole page
   * opens and closes.
   */
  private openTool() {
    const outlet = this.outlet();
    return outlet?.isActivated ? (outlet.component as Partial<ViewWillEnter & ViewWillLeave>) : undefined;
  }
}
