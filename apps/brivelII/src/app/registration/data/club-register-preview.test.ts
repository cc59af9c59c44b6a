/*
 * Runs the preview service in a simulated frame, and checks what it reports to the parent page and
 * which messages reach fromParent. The window getters must be replaced before the service is
 * injected, because its constructor compares window.self with window.top and connects only if they
 * differ.
 */
import { Component } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { provideRouter } from '@angular/router';
import { UserAccountService } from '@app/session/data/user-account.service';
import { afterEach, expect, it, vi } from 'vitest';
import { ClubRegisterPreviewService } from './club-register-preview.service';

@Component({ template: '' })
class Page {}

afterEach(() => vi.unstubAllGlobals());

it('accepts messages only from the page that contains it', () => {
  const parent = { postMessage: vi.fn() };
  vi.spyOn(window, 'top', 'get').mockReturnValue({} as Window);
  vi.spyOn(window, 'parent', 'get').mockReturnValue(parent as unknown as Window);
  TestBed.configureTestingModule({
    providers: [
      provideRouter([{ path: '**', component: Page }]),
      { provide: UserAccountService, useValue: {} },
    ],
  });
  const service = TestBed.inject(ClubRegisterPreviewService);
  expect(parent.postMessage).toHaveBeenCalledWith('CHILDREADY:/', location.origin);
  service.regEventBehaviour.next('WaitingRoom');
  expect(parent.postMessage).toHaveBeenLastCalledWith('CHILD:WaitingRoom', location.origin);

  // The source is defined afterwards because the MessageEvent constructor doesn't accept a plain
  // object like this parent as a source.
  const say = (data: object, origin = location.origin, source: unknown = parent) => {
    const event = new MessageEvent('message', { data: JSON.stringify(data), origin });
    Object.defineProperty(event, 'source', { value: source });
    window.dispatchEvent(event);
  };
  const data = { theString: 'Mother', theForm: 'myDetailsForm', theControl: 'relationshipToPlayer' };
  say({ action: 'PARENTWRITE', data }, 'https://elsewhere.example');
  say({ action: 'PARENTWRITE', data }, location.origin, window);
  // Origin and source are right here, but the text starts with {"data" and so lacks the {"action"
  // that the service looks for before it parses.
  say({ data, action: 'PARENTWRITE' });
  expect(service.fromParent.value).toBeUndefined();
  say({ action: 'PARENTWRITE', data });
  expect(service.fromParent.value).toEqual(data);
});
