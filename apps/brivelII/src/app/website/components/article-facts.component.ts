/*
 * Shows an article's date, author and visibility and lets them be changed, with PageContent as the
 * shared state. The computed signals read the page and its layout from there, and the event
 * handlers hand their changes back to the same service, so the component keeps no copy of its own.
 * The visibility is the exception on the reading side, as it arrives through an input from the
 * parent. Choosing an author also loads the member list, opens a modal and may emit an event.
 */
import { Component, computed, inject, input, output } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { EverybodyService } from '@app/contacts/data/everybody.service';
import { openDatePicker } from '@app/platform/data/date-picker';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { UserAccountService } from '@app/session/data/user-account.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { selectContact } from '@app/shared/shared.screens';
import { fullName } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { PageContent } from '../data/page-content';

/** The date, author and visibility of an article, which can be changed. The styles are those of the page editor. */
@Component({
  selector: 'app-article-facts',
  imports: [ionic, DateTimePipe, TranslatePipe],
  templateUrl: './article-facts.component.html',
})
export class ArticleFactsComponent {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly content = inject(PageContent);
  private readonly dates = inject(DateTimeService);
  private readonly everybody = inject(EverybodyService);
  private readonly modals = inject(ModalService);

  readonly visible = input.required<'public' | 'teamOnly'>();
  readonly isReadOnly = input(false);
  readonly canEditWebsite = input(false);
  /** Emits a member other than the person who is writing, when they become the author. */
  readonly newAuthor = output<Contact>();

  /**
   * A missing id becomes NaN and the '' of an article without an author becomes 0, so neither is
   * looked up and the name stays empty.
   */
  protected readonly author = computed(() => {
    const authorId = Number(this.content.layout()?.authorId);
    const author = authorId ? this.findMember(authorId) : undefined;
    return author ? fullName(author) : '';
  });
  /** `findMember()` reads this signal, so that the author's name appears as soon as the member is loaded. */
  private readonly updateOnNewMembers = toSignal(this.addressBook.viewAddressBook);
  /**
   * A page without a stored time shows the current time until a date is chosen.
   */
  protected readonly articleDate = computed(() => this.content.page()?.data.createdTimestamp ?? Date.now());
  protected readonly dateFieldValue = computed(() => this.dates.toFormat(this.articleDate(), 'yyyy-MM-dd'));
  /**
   * The year is left out for articles of the current year, for example "5 March" instead of "5
   * March 2021".
   */
  protected readonly articleDateFormat = computed(() => {
    const isThisYear = new Date(this.articleDate()).getFullYear() === new Date().getFullYear();
    return isThisYear ? 'd MMMM' : 'd MMMM yyyy';
  });

  protected dateChanged({ target }: Event): void {
    const { value: selectedDay } = target as HTMLInputElement;
    // The field holds a day without a time, so noon is added to it.
    const createdTimestamp = this.dates.fromISO(`${selectedDay}T12:00`).toMillis();
    // Turns away NaN, which an unreadable date gives, as well as 0.
    const isValidDay = !!createdTimestamp;
    // Compares days and not timestamps. If an article from 18:30 gets the same day again, it keeps
    // 18:30 and isn't moved to noon.
    const hasChanged = selectedDay !== this.dateFieldValue();
    if (isValidDay && hasChanged) {
      this.content.changeData({ createdTimestamp });
    }
  }

  /** Opens the calendar from anywhere in the field, and not only from the browser's small icon. */
  protected openCalendar({ target }: Event): void {
    openDatePicker(target as HTMLInputElement);
  }

  protected changeVisibility({ target }: Event): void {
    // Any value other than 'public' counts as 'teamOnly', so an unexpected option can't publish
    // the article.
    const visible = (target as HTMLSelectElement).value === 'public' ? 'public' : 'teamOnly';
    this.content.changeData({ visible });
  }

  protected async editAuthor(): Promise<void> {
    const members = await this.everybody.loadAllMembers();
    const modalStyle = { cssClass: 'editContacts' };
    const author = await this.modals.open(selectContact, { members, title: 'Author' }, modalStyle);
    // Closing the modal without a choice changes nothing. The answer 'none' is a non-empty string,
    // so it passes this check and removes the author below.
    if (!author) return;

    const authorId = author === 'none' ? '' : author.userAccountId;
    const hasChanged = authorId !== this.content.layout()?.authorId;
    if (!hasChanged) return;

    // The id is kept in the layout, the page and the page's data, so all three must change
    // together. The content reader, for example, takes the layout's id first and falls back to the
    // page's.
    this.content.changeLayout({ authorId });
    this.content.changePage({ authorId });
    this.content.changeData({ authorId });
    const isSignedInPerson = authorId === this.account.getCurrentUser().userAccountId;
    if (author !== 'none' && !isSignedInPerson) {
      this.newAuthor.emit(author);
    }
  }

  private findMember(userAccountId: number) {
    this.updateOnNewMembers();
    return this.addressBook.getContactSync(userAccountId);
  }
}
