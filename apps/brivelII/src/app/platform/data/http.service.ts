import { HttpClient, HttpErrorResponse } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { Environment } from '@common/environment';
import { catchError, type Observable, throwError } from 'rxjs';

const FORM_HEADERS = { 'content-type': 'application/x-www-form-urlencoded' };

/** The header with a credential, for requests that must not have it in their address or form. */
const authorizationHeader = (credential?: string): Record<string, string> =>
  credential ? { authorization: `Bearer ${credential}` } : {};

/**
 * Sends HTTP requests. Most other requests go through the websocket. An address without a host leads to the default
 * server.
 * The pages that end with `.do` return text: JSON, or the word "error".
 */
@Injectable({ providedIn: 'root' })
export class HttpService {
  private readonly http = inject(HttpClient);

  get<T>(address: string, params?: Record<string, string>, credential?: string): Observable<T> {
    return this.http.get<T>(toAbsoluteUrl(address), { params, headers: authorizationHeader(credential) });
  }

  post<T>(address: string, body?: unknown, credential?: string): Observable<T> {
    return this.http.post<T>(toAbsoluteUrl(address), body ?? null, {
      headers: authorizationHeader(credential),
    });
  }

  absoluteGet(address: string, responseType: 'text', credential?: string): Observable<string> {
    return this.http
      .get(toAbsoluteUrl(address), { headers: authorizationHeader(credential), responseType })
      .pipe(rejectWithResponseText);
  }

  absoluteGetText(address: string, credential?: string): Observable<string> {
    return this.absoluteGet(address, 'text', credential);
  }

  /** Posts a form whose values are already escaped. For typed text, use `brivelPostEscape`. */
  brivelPost(address: string, fields: Record<string, string | number | boolean>): Observable<string> {
    const pairs = Object.entries(fields).map(([name, value]) => `${name}=${value}`);
    return this.formPost(address, pairs.join('&'));
  }

  brivelPostEscape(
    address: string,
    fields: Record<string, string | number | boolean>,
    credential?: string,
  ): Observable<string> {
    const pairs = Object.entries(fields).map(([name, value]) => [name, String(value)]);
    return this.formPost(address, String(new URLSearchParams(pairs)), credential);
  }

  formPost(address: string, body: string, credential?: string): Observable<string> {
    const headers = { ...FORM_HEADERS, ...authorizationHeader(credential) };
    return this.http
      .post(toAbsoluteUrl(address), body, { headers, responseType: 'text' })
      .pipe(rejectWithResponseText);
  }

  postJsonContent<T>(address: string, record: object): Observable<T> {
    return this.http.post<T>(toAbsoluteUrl(address), record);
  }

  postFile<T>(address: string, parts: FormData, credential?: string): Observable<T> {
    return this.http.post<T>(toAbsoluteUrl(address), parts, { headers: authorizationHeader(credential) });
  }

  /** Like `postFile()`, for pages that return text. */
  postFileText(address: string, parts: FormData): Observable<string> {
    return this.http.post(toAbsoluteUrl(address), parts, { responseType: 'text' });
  }

  /**
   * Posts an object as JSON. An error is passed on unchanged, so a series of posts can stop at the first one that
   * fails.
   */
  postNoCatch(address: string, record: object): Observable<unknown> {
    return this.http.post(toAbsoluteUrl(address), record);
  }

  /**
   * Posts an object and returns text. An error is an `HttpErrorResponse`, whose `error` has the reason. `timeoutMs` is
   * in milliseconds.
   */
  postAnyRetType(
    address: string,
    record: object,
    credential?: string,
    timeoutMs?: number,
  ): Observable<string> {
    const headers = { ...authorizationHeader(credential), ...(timeoutMs && { timeout: String(timeoutMs) }) };
    return this.http.post(toAbsoluteUrl(address), record, { headers, responseType: 'text' });
  }
}

function toAbsoluteUrl(address: string): string {
  return new URL(address, Environment.webHost).href;
}

/**
 * Replaces an error with the text of the response. Callers recognise a missing file of a club's website by this text.
 */
function rejectWithResponseText<T>(reply: Observable<T>): Observable<T> {
  return reply.pipe(
    catchError((failure: HttpErrorResponse) =>
      throwError(() => (typeof failure.error === 'string' ? failure.error : failure.message)),
    ),
  );
}
