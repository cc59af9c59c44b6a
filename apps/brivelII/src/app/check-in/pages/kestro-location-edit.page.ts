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

const SHORTEST = 3;
/** The code is checked when nobody has typed for this time. */
const PAUSE = 400;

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
  protected readonly isOwn = computed(() => this.locationUrl() === (this.location()?.kestroUrl ?? ''));
  /**
   * The code that the chosen venue already has. There may be posters with it, which would stop working with a new code.
   */
  protected readonly codeOfVenue = computed(() => {
    const { addressId, kestroUrl } = this.locationAddress() ?? {};
    return addressId === this.location()?.addressId ? '' : kestroUrl;
  });
  protected readonly mayBeSaved = computed(() => {
    const isGood = this.state() === 'valid' || (this.isOwn() && !!this.locationUrl());
    const isMoved = this.locationAddress()?.addressId !== this.location()?.addressId;
    return !!this.locationAddress() && !this.codeOfVenue() && isGood && (isMoved || !this.isOwn());
  });
  private timer?: ReturnType<typeof setTimeout>;

  protected readonly save = new Task(async () => {
    const venue = this.locationAddress();
    if (!venue || !this.mayBeSaved()) return;

    const before = this.location();
    const left = before && before.addressId !== venue.addressId ? before : undefined;
    // Remove the code from the previous venue, because it can only belong to one.
    if (left && !(await this.keep(left, ''))) return;

    const saved = await this.keep(venue, this.locationUrl());
    if (saved) return this.close(saved);
    // Give the code back to the previous venue, so that its posters still work.
    if (left) {
      await this.keep(left, left.kestroUrl ?? '');
    }
  });

  protected readonly remove = new Task(async () => {
    const venue = this.location();
    const text = 'manageClub.kestro.remove';
    if (!venue || !(await this.alerts.confirm(`${text}.title`, `${text}.text`, `${text}.yes`))) return;
    const saved = await this.keep(venue, '');
    if (saved) {
      await this.close(saved);
    }
  });

  protected async selectLocation(): Promise<void> {
    const choice = await this.pickers.selectLocation(undefined);
    if (!choice) return;
    this.locationAddress.set(choice.venue);
    // Suggest the venue's name, because it is easier to remember than a number.
    if (!this.locationUrl() && !this.codeOfVenue()) {
      this.shortNameChange(codeOf(choice.venue.venueName));
    }
  }

  protected shortNameChange(typed: string): void {
    const code = typed.replace(/[^\p{L}\p{N}-]+/gu, '-').replace(/[^a-zA-Z0-9-]/g, '');
    this.locationUrl.set(code);
    clearTimeout(this.timer);
    if (this.isOwn()) return this.state.set('');
    if (code.length < SHORTEST) return this.state.set('tooShort');

    this.state.set('checking');
    this.timer = setTimeout(() => void this.check(code), PAUSE);
  }

  private async check(code: string): Promise<void> {
    const asked = this.checkIns.getCheckInData(code, this.account.getCurrentUser());
    const taken = await asked.catch((error: unknown) => {
      if (error instanceof RequestError) return undefined;
      throw error;
    });
    if (code !== this.locationUrl()) return;
    this.state.set(taken === undefined ? 'unknown' : taken ? 'notUnique' : 'valid');
  }

  private keep(venue: EventVenue, kestroUrl: string): Promise<EventVenue | false> {
    return this.events.saveAddress(venue, { kestroUrl });
  }
}

/** Turns a name into a code, for example "saltmarsh-ground". */
function codeOf(name: string): string {
  const plain = name.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();
  return plain.replace(/[^a-z0-9]+/g, '-').replace(/^-|-$/g, '');
}
