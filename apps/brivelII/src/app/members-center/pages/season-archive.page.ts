/*
 * Archives one season of a club and lets another take its place, then shows which products got in
 * the way. The loaded seasons are narrowed in steps: first those that can be archived, then,
 * without the selected one, those that can go live. `archive` asks for confirmation if necessary,
 * sends the request and stores the answer in `productConflicts`. Once that signal is set, the
 * dialog changes from the form to the result and also reports "reload" when it is dismissed.
 */
import { Component, computed, inject, resource, signal } from '@angular/core';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { isArchivedSeason } from '@common/invoices';
import type { ClubSeason, Product } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';

/** Archives a season and starts another one. Closes with "reload" when this is done. */
@Component({
  selector: 'app-season-archive-dialog',
  imports: [ionic, ModalHeadComponent, NotLoadedComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'seasonArchive.title' | translate" />
    <ion-content>
      @if (productConflicts(); as conflicts) {
        <h2>{{ 'seasonArchive.complete' | translate }}</h2>
        @if (conflicts.length) {
          <p>{{ 'seasonArchive.conflicts' | translate: { count: conflicts.length } }}</p>
          <ion-list>
            @for (product of conflicts; track $index) {
              <ion-item>
                <ion-label>{{ product.title }}</ion-label>
              </ion-item>
            }
          </ion-list>
        } @else if (copyProducts()) {
          <p>{{ 'seasonArchive.copied' | translate }}</p>
        }
      } @else if (hasFailed()) {
        <app-not-loaded (retry)="seasons.reload()" />
      } @else {
        <p>{{ 'seasonArchive.explain' | translate }}</p>
        @for (
          choice of [
            { key: 'archive', seasons: canBeArchived(), chosen: selectedSeason() },
            { key: 'live', seasons: canGoLive(), chosen: selectedTargetSeason() },
          ];
          track choice.key
        ) {
          @if (choice.seasons.length > 1) {
            <ion-select
              labelPlacement="stacked"
              interface="popover"
              [label]="'seasonArchive.' + choice.key | translate"
              [value]="choice.chosen?.clubSeasonId"
              (ionChange)="choose(choice.key, $event.detail.value)"
            >
              @for (season of choice.seasons; track season.clubSeasonId) {
                <ion-select-option [value]="season.clubSeasonId">{{ season.title }}</ion-select-option>
              }
            </ion-select>
          }
          @if (choice.chosen) {
            <p>
              {{ 'seasonArchive.' + choice.key + 'Set' | translate }} <b>{{ choice.chosen.title }}</b>
            </p>
          } @else if (!choice.seasons.length && !seasons.isLoading()) {
            <p class="card">{{ 'seasonArchive.' + choice.key + 'None' | translate }}</p>
          }
        }
        @if (isReady()) {
          <ion-list>
            <ion-item>
              <ion-checkbox
                [checked]="copyProducts()"
                (ionChange)="copyProducts.set($event.detail.checked)"
                >{{ 'seasonArchive.copy' | translate }}</ion-checkbox
              >
            </ion-item>
          </ion-list>
          <p class="soft">{{ 'seasonArchive.note' | translate }}</p>
        }
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        @if (productConflicts()) {
          <ion-button expand="block" (click)="close('reload')">{{
            'seasonArchive.done' | translate
          }}</ion-button>
        } @else {
          <ion-button expand="block" [disabled]="!isReady() || archive.running()" (click)="archive.run()">{{
            'seasonArchive.button' | translate
          }}</ion-button>
          <ion-button expand="block" fill="clear" (click)="close()">{{ 'Cancel' | translate }}</ion-button>
        }
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    h2 {
      font: var(--kit-title);
    }
  `,
})
export class SeasonArchiveDialog extends ModalScreen<'reload'> {
  private readonly alerts = inject(AlertsService);
  private readonly products = inject(ClubProductsService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);

  /**
   * The loader depends on no signal, so it runs once when the dialog is created and again only
   * through `reload()`, which the retry button calls.
   */
  protected readonly seasons = resource({ loader: () => this.products.getAllClubSeasons({ force: true }) });
  /**
   * A loader that ends without a usable value counts as failed, just like one that throws.
   * `hasValue()` is asked first, because reading the value of a failed resource can throw. While a
   * retry is loading, the result is false.
   */
  protected readonly hasFailed = computed(() => {
    const isLoaded = this.seasons.hasValue() && !!this.seasons.value();
    return !this.seasons.isLoading() && !isLoaded;
  });
  private readonly currentSeasons = computed(() => {
    const seasons = this.seasons.hasValue() ? this.seasons.value() : undefined;
    return (seasons || []).filter((season) => !isArchivedSeason(season));
  });
  /**
   * The seasons that can be archived: the live ones that have begun. If none has begun, all live seasons can be archived.
   */
  protected readonly canBeArchived = computed(() => {
    const liveSeasons = this.currentSeasons().filter((season) => season.live);
    // A season that begins at this very moment counts as started. If one live season began last
    // month and another begins next month, only the first is offered and is therefore selected
    // automatically.
    const startedSeasons = liveSeasons.filter(({ startTimestamp }) => startTimestamp <= Date.now());
    return startedSeasons.length ? startedSeasons : liveSeasons;
  });
  /** The seasons that can replace the archived one. */
  protected readonly canGoLive = computed(() => {
    // The season to be archived is left out, so it can't be its own successor. As long as none is
    // selected, the ID is undefined and all current seasons stay in the list.
    const archivedSeasonId = this.selectedSeason()?.clubSeasonId;
    return this.currentSeasons().filter(({ clubSeasonId }) => clubSeasonId !== archivedSeasonId);
  });
  /**
   * Holds the chosen IDs under "archive" and "live", the same keys that the template passes to
   * `choose`. An ID may be outdated here, since `chosenSeason` looks it up in the current list.
   */
  private readonly chosenIds = signal<Record<string, number>>({});
  /**
   * This must not depend on `canGoLive` or `selectedTargetSeason`: both are computed from it, and
   * Angular reports an error for circular computed signals.
   */
  protected readonly selectedSeason = computed(() => this.chosenSeason('archive', this.canBeArchived()));
  protected readonly selectedTargetSeason = computed(() => this.chosenSeason('live', this.canGoLive()));
  protected readonly isReady = computed(() => !!this.selectedSeason() && !!this.selectedTargetSeason());
  protected readonly copyProducts = signal(false);
  /**
   * Undefined until a season has been archived. An empty array means that it was archived without
   * conflicts; it is truthy, so the template shows the result in this case, too.
   */
  protected readonly productConflicts = signal<Product[] | undefined>(undefined);

  protected readonly archive = new Task(async () => {
    // Both seasons are read before the question is asked, so the request concerns the same seasons
    // as the confirmation.
    const oldSeason = this.selectedSeason();
    const nextSeason = this.selectedTargetSeason();
    if (!oldSeason || !nextSeason) return;

    const isSure = await this.confirmIfNotOver(oldSeason);
    if (!isSure) return;

    const conflictingProducts = await this.products.archiveSeason(
      oldSeason.clubSeasonId,
      nextSeason.clubSeasonId,
      this.copyProducts(),
    );
    // Without a list, the form stays as it is, and the button can be used again. An empty list
    // passes this check and leads to the result.
    if (conflictingProducts) {
      this.productConflicts.set(conflictingProducts);
    }
  });

  /** Asks for confirmation if the season hasn't ended yet, because it can't be restored. */
  private async confirmIfNotOver({ title, endTimestamp }: ClubSeason): Promise<boolean> {
    // A season that ended yesterday is archived without a question. One that ends tomorrow needs
    // confirmation, with its title and last day in the text.
    const isOver = endTimestamp < Date.now();
    if (isOver) return true;

    const day = this.dates.toFormat(endTimestamp, 'd MMMM yyyy');
    const question = this.language.text('seasonArchive.early', { title, day });
    return this.alerts.confirm('seasonArchive.title', question, 'seasonArchive.button');
  }

  protected choose(key: string, clubSeasonId: number): void {
    // Copies the other entry as well, so choosing one season doesn't discard the choice of the
    // other.
    this.chosenIds.update((chosenIds) => ({ ...chosenIds, [key]: clubSeasonId }));
  }

  /** The chosen season. If there is only one, nobody has to choose it. */
  private chosenSeason<Season extends { clubSeasonId: number }>(
    key: string,
    seasons: Season[],
  ): Season | undefined {
    // Comes before the lookup, so a single season is selected even if another ID was chosen
    // earlier.
    if (seasons.length === 1) return seasons[0];
    const chosenId = this.chosenIds()[key];
    // Finds nothing if the chosen season has left the list. With seasons 1, 2 and 3, if 2 is
    // chosen to go live and then to be archived, only 1 and 3 remain as successors. The target is
    // then undefined and `isReady` is false until a new choice is made.
    return seasons.find(({ clubSeasonId }) => clubSeasonId === chosenId);
  }

  /** If a season was archived, the previous page has to load the seasons again, however this modal is closed. */
  protected override resultOnDismiss() {
    // Tests whether the signal is set, not whether there are conflicts, so an empty list leads to
    // "reload" as well.
    return this.productConflicts() ? 'reload' : undefined;
  }
}
