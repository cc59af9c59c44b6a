import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import { Component, computed, inject, input, signal } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { normaliseForSearch } from '@app/shared/data/search-text';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ageOf, fullName } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { SearchbarCustomEvent } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { ModalScreen } from '../modal.service';
import { UserImageComponent } from './user-image.component';

const collator = new Intl.Collator();

/**
 * Lets people choose a member. The result is the member, or "none" if they choose nobody or want to add somebody new. If
 * they cancel, there is no result.
 */
@Component({
  selector: 'app-select-contact-modal',
  imports: [
    ionic,
    ModalHeadComponent,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './select-contact-modal.component.html',
  styleUrl: './select-contact-modal.component.css',
})
export class SelectContactModalComponent extends ModalScreen<Contact | 'none'> {
  readonly members = input.required<Contact[]>();
  /** The translation key of the title. With "Author", people can also choose no author. */
  readonly title = input<string>();
  /** The translation key of a button to choose nobody. */
  readonly noneOptionText = input<string>();
  /** Shows a button to add somebody new if the search finds no member. */
  readonly canAddNewMember = input(false);
  readonly userCollection = input('contacts');

  protected readonly heading = computed(() => {
    const title = this.title();
    if (title === 'Author') return 'selectContact.author';
    return title || 'selectContact.title';
  });
  private readonly language = inject(LanguageService);
  private readonly searchText = signal('');
  protected readonly noneOptionLabel = computed(() => {
    const defaultLabel = this.title() === 'Author' ? 'selectContact.noAuthor' : undefined;
    return this.noneOptionText() ?? defaultLabel;
  });

  private readonly membersByName = computed(() => {
    const entries = this.members().map((member) => {
      const name = fullName(member);
      return { member, name, searchableName: normaliseForSearch(name) };
    });
    return entries.sort((a, b) => collator.compare(a.name, b.name));
  });
  /** The searchable names that several members have. */
  private readonly duplicateNames = computed(() => {
    const names = new Set<string>();
    const duplicates = new Set<string>();
    for (const { searchableName } of this.membersByName()) {
      if (names.has(searchableName)) {
        duplicates.add(searchableName);
      }
      names.add(searchableName);
    }
    return duplicates;
  });
  protected readonly filteredContactList = computed(() => {
    const searchText = normaliseForSearch(this.searchText().trim());
    const matches = this.membersByName().filter(({ searchableName }) => searchableName.includes(searchText));
    return matches.map(({ member, searchableName }) => {
      const hasNamesake = this.duplicateNames().has(searchableName);
      return { member, details: hasNamesake ? this.describeAgeAndEmail(member) : '' };
    });
  });

  /** Returns the member's age and email address, which distinguish members with the same name. */
  private describeAgeAndEmail({ dob, email }: Contact): string {
    const age = ageOf(dob);
    const ageText = age === 'Unknown' ? '' : this.language.text('selectContact.age', { age });
    return [ageText, email].filter(Boolean).join(', ');
  }

  protected searchContact({ detail }: SearchbarCustomEvent): void {
    this.searchText.set(detail.value ?? '');
  }

  protected select(member: Contact): void {
    void this.close(member);
  }

  protected selectNone(): void {
    void this.close('none');
  }
}
