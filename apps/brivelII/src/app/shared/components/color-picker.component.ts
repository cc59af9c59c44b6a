/*
 * Connects an Angular form to a colour picker that edits a draft. Opening the picker copies the
 * form's colour into the draft, and typed text changes just the draft. Confirming copies the draft
 * back and tells the form, so a picker that is left unconfirmed changes nothing.
 */
import { Component, CUSTOM_ELEMENTS_SCHEMA, forwardRef, signal } from '@angular/core';
import { type ControlValueAccessor, NG_VALUE_ACCESSOR } from '@angular/forms';
import { ionic } from '@app/shared/ionic';
import { parseColour, toHexColour } from '@common/colours';
import type { InputCustomEvent } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';

/** A form control for a colour, such as "#313b44". */
@Component({
  selector: 'color-picker',
  imports: [ionic, TranslatePipe],
  templateUrl: './color-picker.component.html',
  styleUrl: './color-picker.component.css',
  schemas: [CUSTOM_ELEMENTS_SCHEMA],
  providers: [
    { provide: NG_VALUE_ACCESSOR, useExisting: forwardRef(() => ColorPickerComponent), multi: true },
  ],
})
export class ColorPickerComponent implements ControlValueAccessor {
  protected readonly value = signal('#313b44');
  /** The colour in the open picker, until the person confirms it. */
  protected readonly draftColour = signal(this.value());
  protected readonly popoverEvent = signal<Event | undefined>(undefined);
  protected readonly isDisabled = signal(false);
  private onChange: (colour: string) => void = () => {};

  /**
   * Null, as after a form reset, keeps the colour that was there before, so the control always has
   * one to show.
   */
  writeValue(colour: string | null): void {
    if (colour) {
      this.value.set(toHexColour(colour));
    }
  }

  registerOnChange(onChange: (colour: string) => void): void {
    this.onChange = onChange;
  }

  registerOnTouched(onTouched: () => void): void {
    onTouched();
  }

  setDisabledState(isDisabled: boolean): void {
    this.isDisabled.set(isDisabled);
  }

  protected async openPicker(event: Event): Promise<void> {
    // Loads the picker's custom element when it is first needed. Later calls get the module that
    // is already loaded.
    await import('vanilla-colorful');
    // Drops a draft that was left unconfirmed last time.
    this.draftColour.set(this.value());
    this.popoverEvent.set(event);
  }

  protected updateDraftColour({ detail }: InputCustomEvent): void {
    // Accepts pasted text with spaces or without "#": "31 3B 44" becomes "#313B44", which is
    // stored as "#313b44". Text that doesn't parse, such as a half-typed colour, leaves the last
    // valid draft in place.
    const hexDigits = String(detail.value).replace(/[^\da-f]/gi, '');
    const colour = `#${hexDigits}`;
    const isValidColour = !!parseColour(colour);
    if (isValidColour) {
      this.draftColour.set(colour.toLowerCase());
    }
  }

  protected saveDraftColour(event: Event): void {
    event.preventDefault();
    this.value.set(this.draftColour());
    this.onChange(this.value());
    this.popoverEvent.set(undefined);
  }
}
