/*
 * Draws one member as a card with a portrait, a name and a title. The template defines the
 * portrait and the words once and places them in either a link or a plain span. The link needs
 * both `canMessage` and an `encryptId`, so an entry with only one of them gets the span. Name and
 * picture come from the member's record, while the entry holds the title and the choices for this
 * card.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, input } from '@angular/core';
import { toResizedImageUrl } from '@app/platform/data/urls';
import { hasRefusedPhotos } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { BlockContact } from '@common/wire/website';
import { SiteWordPipe } from './site-word.pipe';

/**
 * The card of a member. If the entry has `canMessage`, visitors can write to the member without seeing the email
 * address.
 */
@Component({
  selector: 'app-site-person',
  template: `
    @if (entry().canMessage && entry().encryptId) {
      <a class="emailWrap" href="#" [attr.targetId]="entry().encryptId">
        <div class="avatar">
          <ng-container *ngTemplateOutlet="portrait" />
          <span class="email"><i class="icon-email"></i></span>
        </div>
        <ng-container *ngTemplateOutlet="words" />
        <div class="emailBoxMobile" [attr.title]="'Write a message' | siteWord">
          <i class="icon-email"></i>
        </div>
      </a>
    } @else {
      <span class="emailWrap">
        <div class="avatar"><ng-container *ngTemplateOutlet="portrait" /></div>
        <ng-container *ngTemplateOutlet="words" />
      </span>
    }

    <ng-template #portrait>
      @if (portraitUrl(); as source) {
        <img [attr.src]="source" alt="" loading="lazy" />
      } @else {
        <span class="circle">{{ initials() }}</span>
      }
    </ng-template>
    <ng-template #words>
      <div class="des">
        <strong>{{ contact().firstName }} {{ contact().lastName }}</strong
        ><span>{{ entry().title }}</span>
      </div>
    </ng-template>
  `,
  imports: [NgTemplateOutlet, SiteWordPipe],
})
export class SitePersonComponent {
  readonly entry =
    input.required<Pick<BlockContact, 'title' | 'useProfileImage' | 'canMessage' | 'encryptId'>>();
  readonly contact = input.required<Contact>();

  protected readonly portraitUrl = computed(() => {
    const contact = this.contact();
    const { portraitSource, hasProfileImage } = contact;
    // The entry can hide an existing photo, but it can't override a member's refusal.
    const canShowPhoto = hasProfileImage && this.entry().useProfileImage && !hasRefusedPhotos(contact);
    return canShowPhoto && portraitSource ? toResizedImageUrl(portraitSource, 240) : '';
  });
  /**
   * "Ann" and "Li" give "AL". A blank name adds nothing, so "Ann" without a last name gives "A".
   */
  protected readonly initials = computed(() => {
    const { firstName, lastName } = this.contact();
    return firstLetter(firstName) + firstLetter(lastName);
  });
}

/** `Array.from` doesn't split letters that consist of two characters, such as "𝒜". */
const firstLetter = (name: string): string => Array.from(name.trim())[0] ?? '';
