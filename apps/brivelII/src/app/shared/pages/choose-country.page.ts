import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import { Component, computed, inject, input, signal } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { countries, type Country } from '@common/countries';
import { TranslatePipe } from '@ngx-translate/core';
import { countryNameFormatter } from '../data/country-names';
import { ModalScreen } from '../modal.service';

/** Other names by which people may search for a country. */
const otherCountryNames: Record<string, string> = { GB: 'UK, Great Britain, Gran Bretaña', US: 'USA' };

/** A searchable list of all countries. */
@Component({
  selector: 'app-choose-country',
  imports: [
    ionic,
    ModalHeadComponent,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    TranslatePipe,
  ],
  templateUrl: './choose-country.page.html',
  styleUrl: './choose-country.page.css',
})
export class ChooseCountryPage extends ModalScreen<Country> {
  private readonly language = inject(LanguageService);

  /** The ids of the countries at the top of the list. The full list below contains these countries again. */
  readonly topCountryIds = input<number[]>([]);

  protected readonly searchText = signal('');
  private readonly sortedCountries = computed(() => {
    const nameOf = countryNameFormatter(this.language);
    const regions = new Intl.DisplayNames(this.language.locale(), { type: 'region' });
    const all = countries.map((country) => {
      const shown = nameOf(country);
      const names = [shown, regions.of(country.code), otherCountryNames[country.code]];
      return { ...country, shown, searched: normaliseText(names.join(' ')) };
    });
    return all.sort((one, other) => one.shown.localeCompare(other.shown, this.language.locale()));
  });
  protected readonly matchingCountries = computed(() => {
    const wanted = normaliseText(this.searchText());
    const all = this.sortedCountries();
    if (wanted) return all.filter(({ searched }) => searched.includes(wanted));
    return [...this.topCountryIds().flatMap((first) => all.find(({ id }) => id === first) ?? []), ...all];
  });

  protected async closeWithCountry({ id, name, code }: Country): Promise<void> {
    await this.close({ id, name, code });
  }
}

function normaliseText(text: string): string {
  return text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase().trim();
}
