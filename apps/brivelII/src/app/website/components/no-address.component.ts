/*
 * Shows a card as long as `siteContacts` finds no address for the current club, and otherwise
 * renders nothing. The state follows the club, so the card disappears by itself once an address is
 * stored there. A click closes any open modals and then goes to the contact section of the site
 * settings.
 */
import { Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { siteContacts } from '../data/email-lists';

/** Warns webmasters if the club has no email address for messages from visitors, and leads to the setting. */
@Component({
  selector: 'app-no-address',
  imports: [ionic, TranslatePipe],
  template: `
    @if (isMissing()) {
      <button type="button" class="card" (click)="openContactSettings()">
        <ion-icon name="mail-outline" />
        <span>
          <strong>{{ 'website.settings.noAddress' | translate }}</strong>
          <span>{{ 'website.settings.addAddress' | translate }}</span>
        </span>
        <ion-icon size="small" name="chevron-forward" />
      </button>
    }
  `,
  styles: `
    button {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      inline-size: 100%;
      text-align: start;
    }
    ion-icon {
      flex: none;
    }
    span {
      flex: 1;
    }
    span > * {
      display: block;
    }
    span > span {
      color: var(--ink-soft);
      font: var(--text-small);
    }
  `,
})
export class NoAddressComponent {
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);

  /**
   * `requireSync` demands that `currentClub` emits at once on subscription, or `toSignal` throws.
   * In return the signal has a club from the start and needs no check for undefined.
   */
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly isMissing = computed(() => !siteContacts(this.club()).length);

  protected async openContactSettings(): Promise<void> {
    // If a modal has unsaved changes, the person can decide to stay.
    const areModalsClosed = await this.modals.dismissAll();
    // Navigating regardless would change the page beneath a modal that the person has chosen to
    // keep open.
    if (areModalsClosed) {
      await this.navigation.navigateForward('/app/website/siteSettings', { fragment: 'contacts' });
    }
  }
}
