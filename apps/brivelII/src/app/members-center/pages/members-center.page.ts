/*
 * Shows the member table with an ion-nav for tools beside it, or only the side page at mobile
 * resolution. The component provides its own table and pane services, so the page and the
 * components inside it share one instance of each, and this state ends with the page. The ion-nav
 * is passed to the pane service as its page stack. When the person leaves, the pane is asked first
 * and then the table.
 */
import { Component, effect, inject, input, signal, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ResolutionService } from '@app/platform/data/resolution.service';
import type { AsksBeforeLeaving } from '@app/shared/can-deactivate.guard';
import { RightPaneService } from '@app/shared/data/right-pane.service';
import { CoversPageDirective } from '@app/shared/directives/covers-page.directive';
import { ionic } from '@app/shared/ionic';
import { IonNav } from '@ionic/angular/ion-nav';
import { MembersTableComponent } from '../components/members-table.component';
import { MembersTableService } from '../data/members-table.service';
import { MembersCenterSidePage } from './members-center-side.page';

/** The table of all members, with a pane for tools beside it. On a phone there is only a summary. */
@Component({
  selector: 'app-members-center',
  imports: [ionic, CoversPageDirective, MembersCenterSidePage, MembersTableComponent],
  template: `
    @if (isMobile()) {
      <app-member-center-right />
    } @else {
      <div class="panes desk tools" [class.open]="pane.isOpen()">
        <app-members-center-main [startsInWaitingRoom]="waiting()" [isPageVisible]="isVisible()" />
        <div class="side" besideTable [appCoversPage]="pane.isOpen()" (backPressed)="pane.handleBackButton()">
          <ion-nav class="membersCenterRight" (ionNavDidChange)="table.handlePaneChange()" />
        </div>
      </div>
    }
  `,
  styles: `
    app-member-center-right {
      display: contents;
    }
  `,
  providers: [MembersTableService, RightPaneService],
  host: { class: 'ion-page' },
})
export class MembersCenterPage implements AsksBeforeLeaving {
  protected readonly pane = inject(RightPaneService);
  protected readonly table = inject(MembersTableService);

  /** Whether the table begins with the people who wait to be accepted. */
  readonly waiting = input(false);

  /**
   * requireSync makes toSignal throw unless the observable emits at once, so the template never
   * sees an undefined layout.
   */
  protected readonly isMobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });
  private readonly paneNavigation = viewChild(IonNav);
  private readonly list = viewChild(MembersTableComponent);
  protected readonly isVisible = signal(true);

  constructor() {
    // The ion-nav exists only in the wide layout. The effect runs again when the query result
    // changes, so the service also receives undefined when the nav disappears.
    effect(() => this.pane.setPageStack(this.paneNavigation()));
  }

  async canDeactivate(): Promise<boolean> {
    // The pattern matches /app/manage with or without a final slash, but no deeper path. If the
    // pane reports that the table isn't closing, nobody is asked.
    if (!this.pane.isTableClosing(/^\/app\/manage\/?$/)) return true;

    const canLeavePane = await this.pane.canLeave();
    if (!canLeavePane) return false;

    const membersTable = this.list();
    // The mobile layout has no table, so there is nothing more to confirm.
    return !membersTable || membersTable.confirmLeaving();
  }

  ionViewWillEnter(): void {
    this.isVisible.set(true);
  }

  /**
   * Ionic can keep a page alive after it was left, so the table learns from this flag that it is
   * hidden.
   */
  ionViewDidLeave(): void {
    this.isVisible.set(false);
  }
}
