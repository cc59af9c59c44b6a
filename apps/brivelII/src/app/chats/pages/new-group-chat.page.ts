/*
 * Collects the title, picture and members of a new chat, creates it and closes with the input and
 * the id of the created chat. The inputs only supply starting values: the person edits linked
 * signals, which take a new value when their input changes. Going back to the member picker hands
 * the current draft to a callback before this page is popped, so that the picker can pass it in
 * again later. With a team label, the chat is created from the label and the title alone.
 */
import { Component, computed, inject, input, linkedSignal, signal, viewChild } from '@angular/core';
import type { PickerReturn } from '@app/contacts/contacts.screens';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { CropperService, ROUND_PICTURE } from '@app/shared/data/images/cropper.service';
import { InvalidDirective } from '@app/shared/directives/invalid.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { IonInput } from '@ionic/angular/ion-input';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import type { ConversationInput } from '../data/chat-creation.service';
import { ChatService } from '../data/chat.service';

/** The last step before a group's or team's chat is created: its name, picture and members. */
@Component({
  selector: 'app-new-group-chat',
  imports: [
    ionic,
    ModalHeadComponent,
    ContactLabelIconComponent,
    InvalidDirective,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './new-group-chat.page.html',
  styleUrl: './new-group-chat.page.css',
})
export class NewGroupChatPage extends ModalScreen<ConversationInput> {
  private readonly chats = inject(ChatService);
  private readonly cropper = inject(CropperService);
  /**
   * Null if the page isn't shown inside an ion-nav. There is then no earlier page to return to,
   * and the members can't be edited.
   */
  private readonly stack = inject(IonNav, { optional: true });

  /** The team for which the chat is created. Undefined if the chat is for a group of chosen members. */
  readonly contactLabel = input<ContactLabel>();
  readonly selectedUsers = input<Contact[]>([]);
  readonly newConversation = input<{ title: string; imageData?: string }>();
  /** Called when the person goes back to the member picker, with everything that they have entered so far. */
  readonly callBack = input<(back: PickerReturn) => void>();

  protected readonly members = linkedSignal(() => this.selectedUsers());
  /**
   * The fallback with ?? skips only null and undefined. A title that was cleared before a visit to
   * the picker therefore stays empty and isn't replaced by the team's name.
   */
  protected readonly title = linkedSignal(
    () => this.newConversation()?.title ?? this.contactLabel()?.name ?? '',
  );
  protected readonly imageData = linkedSignal(() => this.newConversation()?.imageData);
  protected readonly canEditMembers = computed(() => !!this.stack && !!this.callBack());
  /**
   * A team's chat needs no chosen members, because its label stands for them.
   */
  protected readonly hasMembers = computed(() => !!this.contactLabel() || this.members().length > 0);
  protected readonly hasTriedToCreate = signal(false);
  /** Creates the chat. If that fails, the page stays open with everything that the person has entered. */
  protected readonly chatCreation = new Task(() => this.createChat());
  private readonly titleInput = viewChild.required<IonInput>('titleInput');

  protected async updateGroupImage(fileInput: HTMLInputElement): Promise<void> {
    const croppedImage = await this.cropper.chooseAndCropPicture(fileInput, {
      id: 0,
      title: 'selectFromAddressBook.picture',
      whose: 'newGroupImage',
      ...ROUND_PICTURE,
    });
    // A result that isn't an object, or one with empty image data, leaves the previous picture in
    // place.
    if (typeof croppedImage !== 'object' || !croppedImage.imageData) return;

    // The cropper's data may or may not be a complete data URL. Bare data such as "AAAA" becomes
    // "data:image/png;base64,AAAA", while a value that already starts with "data:" is kept as it
    // is.
    const isDataUrl = croppedImage.imageData.startsWith('data:');
    const dataUrlPrefix = isDataUrl ? '' : 'data:image/png;base64,';
    this.imageData.set(dataUrlPrefix + croppedImage.imageData);
  }

  protected unselect({ userAccountId }: Contact): void {
    this.members.update((members) => members.filter((member) => member.userAccountId !== userAccountId));
  }

  /**
   * The draft has to be handed over before the pop, because the edited values live only in this
   * page.
   */
  protected async editSelected(): Promise<void> {
    const newConversation = { title: this.title(), imageData: this.imageData() };
    this.callBack()?.({ newConversation, selectedUsers: this.members() });
    await this.stack?.pop();
  }

  protected async createChatIfValid(): Promise<void> {
    // Set before the checks, so that it is also true when a missing title stops the creation.
    this.hasTriedToCreate.set(true);
    const hasTitle = !!this.title().trim();
    // A title of spaces counts as missing. The cursor then goes to the title field and nothing is
    // sent. If only the members are missing, nothing is sent either.
    if (!hasTitle) {
      await this.titleInput().setFocus();
    } else if (this.hasMembers()) {
      await this.chatCreation.run();
    }
  }

  private async createChat(): Promise<void> {
    const subject = this.title().trim();
    const contactLabel = this.contactLabel();
    const userIdArray = this.members().map(({ userAccountId }) => userAccountId);
    // The picture and the member ids are passed on only for a group. For a team they are left out,
    // even if the signals hold values.
    const newChat = contactLabel
      ? { contactLabel, subject }
      : { subject, userIdArray, imageData: this.imageData() };
    const createdChat = await this.chats.createOrFindConversation(newChat);
    // Without an id there is no chat to open, so the page isn't closed and the entries remain.
    if (createdChat?.conversationId) {
      await this.close({ ...newChat, createdChatId: createdChat.conversationId });
    }
  }
}
