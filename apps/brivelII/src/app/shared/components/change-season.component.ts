import { booleanAttribute, Component, computed, input, output } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { isArchivedSeason } from '@common/invoices';
import type { ClubSeason } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';

/** Lets people choose one of the club's seasons. Shows nothing if there is only one. */
@Component({
  selector: 'app-change-season',
  imports: [ionic, TranslatePipe],
  template: `
    @if (seasons().length > 1) {
      <ion-select
        interface="popover"
        [interfaceOptions]="{ size: 'auto' }"
        labelPlacement="stacked"
        [label]="showLabel() ? ('changeSeason.season' | translate) : undefined"
        [attr.aria-label]="'changeSeason.season' | translate"
        [value]="clubSeasonId()"
        (ionChange)="selectSeason($event.detail.value)"
      >
        @for (season of seasonsNewestFirst(); track season.clubSeasonId) {
          <ion-select-option [value]="season.clubSeasonId"
            >{{ season.title }}
            {{ isArchivedSeason(season) ? ('changeSeason.archived' | translate) : '' }}</ion-select-option
          >
        }
      </ion-select>
    }
  `,
  styles: `
    :host {
      display: block;
      max-inline-size: 240px;
    }
  `,
})
export class ChangeSeasonComponent {
  readonly seasons = input.required<ClubSeason[]>();
  readonly clubSeasonId = input<number>();
  readonly showLabel = input(false, { transform: booleanAttribute });
  readonly changeLocalSeason = output<ClubSeason>();

  protected readonly isArchivedSeason = isArchivedSeason;
  protected readonly seasonsNewestFirst = computed(() =>
    [...this.seasons()].sort((a, b) => b.startTimestamp - a.startTimestamp),
  );

  protected selectSeason(selectedId: number): void {
    const season = this.seasons().find(({ clubSeasonId }) => clubSeasonId === selectedId);
    const isNewSelection = selectedId !== this.clubSeasonId();
    if (season && isNewSelection) {
      this.changeLocalSeason.emit(season);
    }
  }
}
