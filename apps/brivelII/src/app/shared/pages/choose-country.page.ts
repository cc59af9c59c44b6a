import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import { Component, computed, inject, input, signal } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ionic } from '@app/shared/ionic';
import { countries, type Country } from '@common/countries';
import { TranslatePipe } from '@ngx-translate/core';
import { VimblyHeaderComponent } from '../components/vimbly-header.component';
import { ModalScreen } from '../modal.service';

/** Finds one country among all, in the person's language. */
@Component({
  selector: 'app-choose-country',
  imports: [
    ionic,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    TranslatePipe,
    VimblyHeaderComponent,
  ],
  templateUrl: './choose-country.page.html',
  styleUrl: './choose-country.page.css',
})
export class ChooseCountryPage extends ModalScreen<Country> {
  private readonly language = inject(LanguageService);

  /** Ids of those that stand first, and once more in the whole list. */
  readonly first = input<number[]>([]);

  protected readonly search = signal('');
  private readonly named = computed(() => {
    const names = new Intl.DisplayNames(this.language.locale(), { type: 'region' });
    const isEnglish = this.language.current() === 'en';
    const all = countries.map((country) => {
      const hasOwnCode = countries.filter(({ code }) => code === country.code).length === 1;
      return {
        ...country,
        shown: !isEnglish && hasOwnCode ? (names.of(country.code) ?? country.name) : country.name,
      };
    });
    return all.sort((one, other) => one.shown.localeCompare(other.shown, this.language.locale()));
  });
  protected readonly found = computed(() => {
    const wanted = plain(this.search());
    const all = this.named();
    if (wanted) return all.filter(({ shown }) => plain(shown).includes(wanted));
    return [...this.first().flatMap((first) => all.find(({ id }) => id === first) ?? []), ...all];
  });

  protected async choose({ id, name, code }: Country): Promise<void> {
    await this.close({ id, name, code });
  }
}

function plain(text: string): string {
  return text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase().trim();
}
