import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { EventPickersService } from '@app/events/data/event-pickers.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { Task } from '@app/shared/task';
import type { EventVenue } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { CheckInService } from '../data/check-in.service';

const MIN_CODE_LENGTH = 3;
/** How long to wait after the last typed letter before the code is checked. */
const TYPING_PAUSE_MS = 400;

/** The form for a venue's short code, with which visitors check in there. */
@Component({
  selector: 'app-kestro-location-edit',
  imports: [ionic, ModalHeadComponent, SafePipe, TranslatePipe],
  templateUrl: './kestro-location-edit.page.html',
  styles: `
    .check {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      min-block-size: 28px;
      font: var(--text-small);
    }
    .good {
      color: var(--yes);
    }
    .bad {
      color: var(--no);
    }
    ion-button + ion-button {
      margin-block-start: var(--space-2);
    }
  `,
})
export class KestroLocationEditComponent extends ModalScreen<EventVenue> {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly checkIns = inject(CheckInService);
  private readonly events = inject(EventFixtureService);
  private readonly pickers = inject(EventPickersService);

  /** The venue whose code is edited. Undefined to give a code to another venue. */
  readonly location = input<EventVenue>();

  protected readonly locationAddress = linkedSignal(() => this.location());
  protected readonly locationUrl = linkedSignal(() => this.location()?.kestroUrl ?? '');
  protected readonly state = signal<'' | 'checking' | 'valid' | 'notUnique' | 'tooShort' | 'unknown'>('');
  protected readonly isUnchanged = computed(() => {
    const savedCode = this.location()?.kestroUrl ?? '';
    return this.locationUrl() === savedCode;
  });
  /**
   * The code that the chosen venue already has. There may be posters with it, which would stop working with a new code.
   */
  protected readonly codeOfVenue = computed(() => {
    const { addressId, kestroUrl } = this.locationAddress() ?? {};
    return addressId === this.location()?.addressId ? '' : kestroUrl;
  });
  protected readonly canSave = computed(() => {
    const venue = this.locationAddress();
    const hasValidCode = this.state() === 'valid' || (this.isUnchanged() && !!this.locationUrl());
    const isOtherVenue = venue?.addressId !== this.location()?.addressId;
    const hasChanges = isOtherVenue || !this.isUnchanged();
    return !!venue && !this.codeOfVenue() && hasValidCode && hasChanges;
  });
  private typingTimer?: ReturnType<typeof setTimeout>;

  protected readonly save = new Task(() => this.saveVenue());

  private async saveVenue(): Promise<void> {
    const venue = this.locationAddress();
    if (!venue || !this.canSave()) return;

    const originalVenue = this.location();
    const isMoved = !!originalVenue && originalVenue.addressId !== venue.addressId;
    if (isMoved) {
      // Remove the code from the previous venue, because it can only belong to one.
      const isRemoved = await this.saveCode(originalVenue, '');
      if (!isRemoved) return;
    }

    const savedVenue = await this.saveCode(venue, this.locationUrl());
    if (savedVenue) {
      await this.close(savedVenue);
    } else if (isMoved) {
      // Give the code back to the previous venue, so that its posters still work.
      await this.saveCode(originalVenue, originalVenue.kestroUrl ?? '');
    }
  }

  protected readonly remove = new Task(() => this.removeCode());

  private async removeCode(): Promise<void> {
    const venue = this.location();
    if (!venue) return;

    const texts = 'manageClub.kestro.remove';
    const isConfirmed = await this.alerts.confirm(`${texts}.title`, `${texts}.text`, `${texts}.yes`);
    if (!isConfirmed) return;

    const savedVenue = await this.saveCode(venue, '');
    if (savedVenue) {
      await this.close(savedVenue);
    }
  }

  protected async selectLocation(): Promise<void> {
    const choice = await this.pickers.selectLocation(undefined);
    if (!choice) return;

    this.locationAddress.set(choice.venue);
    const hasCode = !!this.locationUrl() || !!this.codeOfVenue();
    if (!hasCode) {
      // Suggest the venue's name, because it is easier to remember than a number.
      this.shortNameChange(createCode(choice.venue.venueName));
    }
  }

  protected shortNameChange(typedCode: string): void {
    const code = typedCode.replace(/[^\p{L}\p{N}-]+/gu, '-').replace(/[^a-zA-Z0-9-]/g, '');
    this.locationUrl.set(code);
    clearTimeout(this.typingTimer);
    if (this.isUnchanged()) {
      this.state.set('');
    } else if (code.length < MIN_CODE_LENGTH) {
      this.state.set('tooShort');
    } else {
      this.state.set('checking');
      this.typingTimer = setTimeout(() => void this.checkCode(code), TYPING_PAUSE_MS);
    }
  }

  /** Checks whether another venue already has this code. */
  private async checkCode(code: string): Promise<void> {
    const request = this.checkIns.getCheckInData(code, this.account.getCurrentUser());
    const venueWithCode = await request.catch((error: unknown) => {
      if (error instanceof RequestError) return undefined;
      throw error;
    });
    const hasCodeChanged = code !== this.locationUrl();
    if (hasCodeChanged) return;

    if (venueWithCode === undefined) {
      this.state.set('unknown');
    } else {
      this.state.set(venueWithCode ? 'notUnique' : 'valid');
    }
  }

  private saveCode(venue: EventVenue, kestroUrl: string): Promise<EventVenue | false> {
    return this.events.saveAddress(venue, { kestroUrl });
  }
}

/** Turns a name into a code, for example "saltmarsh-ground". */
function createCode(name: string): string {
  const nameWithoutAccents = name.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();
  return nameWithoutAccents.replace(/[^a-z0-9]+/g, '-').replace(/^-|-$/g, '');
}
