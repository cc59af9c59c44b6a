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

  protected readonly heading = computed(() =>
    this.title() === 'Author' ? 'selectContact.author' : this.title() || 'selectContact.title',
  );
  private readonly language = inject(LanguageService);
  private readonly searchText = signal('');
  protected readonly noneOptionLabel = computed(
    () => this.noneOptionText() ?? (this.title() === 'Author' ? 'selectContact.noAuthor' : undefined),
  );

  private readonly membersByName = computed(() =>
    this.members()
      .map((member) => ({ member, name: fullName(member), folded: normaliseForSearch(fullName(member)) }))
      .sort((one, other) => collator.compare(one.name, other.name)),
  );
  private readonly duplicateNames = computed(() => {
    const seen = new Set<string>();
    return new Set(
      this.membersByName().flatMap(({ folded }) => (seen.has(folded) ? folded : (seen.add(folded), []))),
    );
  });
  protected readonly filteredContactList = computed(() => {
    const text = normaliseForSearch(this.searchText().trim());
    return this.membersByName()
      .filter(({ folded }) => folded.includes(text))
      .map(({ member, folded }) => ({
        member,
        more: this.duplicateNames().has(folded) ? this.describeAgeAndEmail(member) : '',
      }));
  });

  /** Returns the member's age and email address, which distinguish members with the same name. */
  private describeAgeAndEmail({ dob, email }: Contact): string {
    const age = ageOf(dob);
    const years = age === 'Unknown' ? '' : this.language.text('selectContact.age', { age });
    return [years, email].filter(Boolean).join(', ');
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
