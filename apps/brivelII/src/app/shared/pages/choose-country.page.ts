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
    const locale = this.language.locale();
    const formatCountryName = countryNameFormatter(this.language);
    const regionNames = new Intl.DisplayNames(locale, { type: 'region' });
    const namedCountries = countries.map((country) => {
      const displayName = formatCountryName(country);
      const allNames = [displayName, regionNames.of(country.code), otherCountryNames[country.code]];
      return { ...country, displayName, searchableText: normaliseText(allNames.join(' ')) };
    });
    return namedCountries.sort((a, b) => a.displayName.localeCompare(b.displayName, locale));
  });
  protected readonly matchingCountries = computed(() => {
    const searchText = normaliseText(this.searchText());
    const countries = this.sortedCountries();
    if (searchText) return countries.filter(({ searchableText }) => searchableText.includes(searchText));

    const topCountries = this.topCountryIds().flatMap(
      (topId) => countries.find(({ id }) => id === topId) ?? [],
    );
    return [...topCountries, ...countries];
  });

  protected async closeWithCountry({ id, name, code }: Country): Promise<void> {
    await this.close({ id, name, code });
  }
}

/** Returns the text in small letters and without accents. */
function normaliseText(text: string): string {
  const withoutAccents = text.normalize('NFD').replace(/\p{M}/gu, '');
  return withoutAccents.toLowerCase().trim();
}
