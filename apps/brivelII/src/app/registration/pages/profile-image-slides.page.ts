import {
  Component,
  computed,
  DestroyRef,
  type ElementRef,
  inject,
  input,
  linkedSignal,
  signal,
  viewChild,
} from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { LanguageService } from '@app/platform/data/language.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { CropperService } from '@app/shared/data/images/cropper.service';
import type { Person } from '@app/shared/data/person';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

const SETTLED = 120;

/** Adds pictures for the members of a family, one after another. Each is saved immediately. */
@Component({
  selector: 'app-profile-image-slides',
  imports: [ionic, ModalHeadComponent, TranslatePipe, UserImageComponent],
  templateUrl: './profile-image-slides.page.html',
  styleUrl: './profile-image-slides.page.css',
})
export class ProfileImageSlidesComponent extends ModalScreen<Person[]> {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly cropper = inject(CropperService);
  private readonly language = inject(LanguageService);

  readonly contactArray = input.required<Person[]>();
  /** Offers to continue without a picture. */
  readonly showSkip = input(false);

  protected readonly people = linkedSignal(() => this.contactArray());
  protected readonly activeIndex = signal(0);
  protected readonly isEnd = computed(() => this.activeIndex() === this.people().length - 1);

  private readonly slides = viewChild.required<ElementRef<HTMLElement>>('slides');
  private settling?: ReturnType<typeof setTimeout>;

  constructor() {
    super();
    inject(DestroyRef).onDestroy(() => clearTimeout(this.settling));
  }

  /** Called while the slides are being swiped. The index changes only when they have stopped. */
  protected slideChanged(): void {
    clearTimeout(this.settling);
    const { scrollLeft, clientWidth } = this.slides().nativeElement;
    this.settling = setTimeout(() => this.activeIndex.set(Math.round(scrollLeft / clientWidth)), SETTLED);
  }

  protected slideTo(index: number): void {
    this.activeIndex.set(index);
    const slides = this.slides().nativeElement;
    slides.scrollTo({ left: index * slides.clientWidth, behavior: 'smooth' });
  }

  protected async slideNext(): Promise<void> {
    if (this.isEnd()) {
      await this.done();
    } else {
      this.slideTo(this.activeIndex() + 1);
    }
  }

  protected async done(): Promise<void> {
    await this.close(this.people());
  }

  protected override resultOnDismiss(): Person[] {
    return this.people();
  }

  protected async getImage(fileInput: HTMLInputElement, person: Person): Promise<void> {
    const { userAccountId } = person;
    const title = this.language.text('completeProfile.newPhoto');
    const cut = await this.cropper.getImage(fileInput, userAccountId, title, 300, 300, 'profile', true);
    if (!cut || cut === 'removeImage' || !cut.data) return;

    const portrait = { portraitSource: cut.data, hasProfileImage: true, localPortraitSource: undefined };
    if (userAccountId === this.account.getCurrentUser().userAccountId) {
      this.account.updateContactIsMe({ ...this.account.getCurrentUser(), ...portrait }, true);
    }
    this.people.update((people) =>
      people.map((known) => (known.userAccountId === userAccountId ? { ...known, ...portrait } : known)),
    );
    const contact = this.addressBook.getContactSync(userAccountId);
    if (contact) {
      await this.addressBook.profilePictureUpdate({ ...contact, ...portrait });
    }
  }
}
