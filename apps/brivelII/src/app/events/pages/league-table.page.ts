/*
 * Shows a league's table and its fixtures as two sections of a modal, using markup that the opener
 * passes in. If there is no fixtures markup when that section is opened, it is fetched from an
 * address derived from the source and parsed into the same signal.
 */
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { UserFacingError } from '@app/platform/data/user-facing-error';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { Task } from '@app/shared/task';
import { parseUrl } from '@common/parse-url';
import type { Competition } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { hockeyFixturesAddress, parseHockeyFixtures } from '../data/league-pages';

/** The table of a league, with its results and fixtures. */
@Component({
  selector: 'app-league-table',
  imports: [ionic, ModalHeadComponent, NotLoadedComponent, SafePipe, TranslatePipe],
  templateUrl: './league-table.page.html',
  styleUrl: './league-table.page.css',
})
export class LeagueTableComponent extends ModalScreen<void> {
  private readonly http = inject(HttpService);

  readonly sourceUrl = input.required<string>();
  readonly league = input.required<string>();
  readonly results = input.required<string>();
  readonly fixtures = input.required<string>();
  readonly comp = input.required<Competition | undefined>();

  protected readonly section = signal<'league' | 'fixtures'>('league');
  /**
   * Starts with the input and can be overwritten by loadFixtures. A new value of the input
   * replaces what was loaded.
   */
  protected readonly fixturesMarkup = linkedSignal(this.fixtures);
  protected readonly website = computed(() => {
    const addresses = [this.sourceUrl(), this.comp()?.website];
    // The first address that can be parsed is taken, so the competition's website counts only if
    // the source address is missing or can't be parsed. Anything but http or https gives
    // undefined.
    const validAddress = addresses.find((address) => address && parseUrl(address));
    const isWebAddress = !!validAddress && /^https?:/i.test(validAddress);
    return isWebAddress ? validAddress : undefined;
  });

  protected readonly loadFixtures = new Task(async () => {
    const address = hockeyFixturesAddress(this.sourceUrl());
    if (!address) return;

    // A failed request and an empty page are treated alike: both end in the same error for the
    // person.
    const page = await firstValueFrom(this.http.absoluteGetText(address)).catch(() => '');
    if (!page) throw new UserFacingError('shared.notLoaded');
    this.fixturesMarkup.set(parseHockeyFixtures(page, this.sourceUrl()));
  });

  /**
   * Any value other than 'fixtures' shows the league. Markup that is already there isn't fetched
   * again.
   */
  protected showSection(section: unknown): void {
    const showsFixtures = section === 'fixtures';
    this.section.set(showsFixtures ? 'fixtures' : 'league');
    if (showsFixtures && !this.fixturesMarkup()) {
      void this.loadFixtures.run();
    }
  }
}
