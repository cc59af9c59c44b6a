/*
 * Shows a side pane of tool buttons and filter toggles that exchanges messages with the main
 * window through PaneMessagesService. Clicks and toggles go out on rightBarMessages, while filter
 * changes made elsewhere come in on mainWindowEvents. Both directions write to activeFilters, so
 * the toggles show the latest state whichever side changed it. The list of tools is derived from
 * the user's rights and an asynchronous check of the club.
 */
import { Component, computed, inject, resource, signal } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import type { MembershipFilter } from '@app/shared/data/pane-messages';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { TranslatePipe } from '@ngx-translate/core';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import { ClubProductsService } from '../../products/data/club-products.service';
import { ClosePaneComponent } from '../components/close-pane.component';
import { membershipTools } from '../data/membership-tools';

/** The tools beside the table of memberships. */
@Component({
  selector: 'app-membership-right-page',
  imports: [ionic, ClosePaneComponent, TranslatePipe],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-title>
          <h1>{{ 'paymentCentre.tools.title' | translate }}</h1>
        </ion-title>
        <app-close-pane />
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <ion-list>
        @for (tool of tools(); track tool.action) {
          <ion-item
            button
            [detail]="false"
            [disabled]="tool.action === 'sendNotifications' && !selectedUsers().length"
            (click)="paneMessages.rightBarMessages.next({ action: tool.action })"
          >
            <ion-icon slot="start" [name]="tool.icon" aria-hidden="true" />
            <ion-label>{{ 'paymentCentre.tools.' + tool.action | translate }}</ion-label>
          </ion-item>
        }
        @for (filter of filters; track filter) {
          <ion-item>
            <ion-toggle
              [checked]="activeFilters()[filter]"
              (ionChange)="setFilter(filter, $event.detail.checked)"
              >{{ 'paymentCentre.tools.' + filter | translate }}</ion-toggle
            >
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
})
export class MembershipRightPage {
  protected readonly paneMessages = inject(PaneMessagesService);
  /**
   * Empty until the service emits, which keeps the sendNotifications button disabled.
   */
  protected readonly selectedUsers = toSignal(inject(ClubProductsService).getSelectedUsers(), {
    initialValue: [],
  });
  protected readonly filters = ['showDeleted', 'excludeManagers', 'excludeGuardians'] as const;
  /**
   * These starting values aren't sent on rightBarMessages; listeners there hear only of later
   * changes.
   */
  protected readonly activeFilters = signal<Record<MembershipFilter, boolean>>({
    showDeleted: false,
    excludeManagers: false,
    excludeGuardians: true,
  });
  private readonly rights = inject(RightsService).rights;
  private readonly isAdministrator = computed(() => this.rights().clubAdmin);
  /**
   * With requireSync, toSignal throws if currentClub doesn't emit at once on subscription.
   */
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly autoPay = inject(AutoPayService);
  /**
   * The loader runs again when params changes, so opening another club repeats the check.
   */
  private readonly clubUsesAutoPay = resource({
    params: shallowEqualComputed(() => this.club()),
    loader: ({ params }) => this.autoPay.checkClubAutoPay(params),
  });
  protected readonly tools = computed(() => {
    // While the check is loading or after it has failed, hasValue() is false, so value(), which
    // throws after an error, isn't read.
    const usesAutoPay = this.clubUsesAutoPay.hasValue() && this.clubUsesAutoPay.value();
    const canCheckAutoPay = this.isAdministrator() && usesAutoPay;
    // Only checkAutoPay is conditional: a user without clubAdmin doesn't get it, even if the club
    // uses auto pay.
    return membershipTools.filter(({ action }) => action !== 'checkAutoPay' || canCheckAutoPay);
  });

  constructor() {
    this.paneMessages.mainWindowEvents.pipe(takeUntilDestroyed()).subscribe((event) => {
      if (event?.action !== 'narrow') return;
      // Updates the signal directly, because setFilter would send the change back as a new
      // message.
      this.activeFilters.update((filters) => ({ ...filters, [event.by]: event.value }));
      // Clears the handled event. This emission reaches the same subscriber, where the check on
      // the action ends it.
      this.paneMessages.mainWindowEvents.next(undefined);
    });
  }

  protected setFilter(filter: MembershipFilter, isActive: boolean): void {
    // Copies the record, because a signal notifies its readers only when it gets a new reference.
    this.activeFilters.update((filters) => ({ ...filters, [filter]: isActive }));
    this.paneMessages.rightBarMessages.next({ action: 'narrow', by: filter, value: isActive });
  }
}
