import { Component } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { IonModalToken } from '@ionic/angular/ion-modal-token';
import { expect, it } from 'vitest';
import { ModalScreen } from './modal.service';

@Component({ template: '' })
class FormComponent extends ModalScreen<string> {
  hasChanges = true;

  protected override mayLeave(): boolean {
    return !this.hasChanges;
  }
}

it('asks a screen whether the person may turn back, and only then', async () => {
  const modal: Pick<HTMLIonModalElement, 'canDismiss'> = { canDismiss: true };
  TestBed.configureTestingModule({ providers: [{ provide: IonModalToken, useValue: modal }] });
  const screen = TestBed.createComponent(FormComponent).componentInstance;
  const closes = (role?: string) => typeof modal.canDismiss === 'function' && modal.canDismiss('saved', role);

  expect(await Promise.all([closes(), closes('backdrop'), closes('gesture')])).toEqual([true, false, false]);
  screen.hasChanges = false;
  expect(await closes('backdrop')).toBe(true);
});
