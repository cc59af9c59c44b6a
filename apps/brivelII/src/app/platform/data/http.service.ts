import { HttpClient, HttpErrorResponse } from '@angular/common/http';
import { inject, Service } from '@angular/core';
import { Environment } from '@common/environment';
import { catchError, type Observable, throwError } from 'rxjs';

const FORM_HEADERS = { 'content-type': 'application/x-www-form-urlencoded' };

/** The header with a credential, for requests that must not have it in their address or form. */
function authorizationHeader(credential?: string): Record<string, string> {
  return credential ? { authorization: `Bearer ${credential}` } : {};
}

/**
 * Sends HTTP requests. An address without a host leads to the default server. There, addresses that end with `.do`
 * return text: JSON, or the word "error". Most of the app's requests don't use HTTP, but the websocket.
 */
@Service()
export class HttpService {
  private readonly http = inject(HttpClient);

  get<T>(address: string, params?: Record<string, string>, credential?: string): Observable<T> {
    const headers = authorizationHeader(credential);
    return this.http.get<T>(toAbsoluteUrl(address), { params, headers });
  }

  post<T>(address: string, body?: unknown, credential?: string): Observable<T> {
    const headers = authorizationHeader(credential);
    return this.http.post<T>(toAbsoluteUrl(address), body ?? null, { headers });
  }

  absoluteGet(address: string, responseType: 'text', credential?: string): Observable<string> {
    const headers = authorizationHeader(credential);
    const response = this.http.get(toAbsoluteUrl(address), { headers, responseType });
    return response.pipe(rejectWithResponseText);
  }

  absoluteGetText(address: string, credential?: string): Observable<string> {
    return this.absoluteGet(address, 'text', credential);
  }

  /** Posts a form whose values are already escaped. For typed text, use `brivelPostEscape`. */
  brivelPost(address: string, fields: Record<string, string | number | boolean>): Observable<string> {
    const pairs = Object.entries(fields).map(([name, value]) => `${name}=${value}`);
    return this.formPost(address, pairs.join('&'));
  }

  /** Posts a form. Its values are escaped here. */
  brivelPostEscape(
    address: string,
    fields: Record<string, string | number | boolean>,
    credential?: string,
  ): Observable<string> {
    const pairs = Object.entries(fields).map(([name, value]) => [name, String(value)]);
    const escapedForm = new URLSearchParams(pairs).toString();
    return this.formPost(address, escapedForm, credential);
  }

  /** Posts a form that is already in the format of a URL's query. */
  formPost(address: string, body: string, credential?: string): Observable<string> {
    const headers = { ...FORM_HEADERS, ...authorizationHeader(credential) };
    const response = this.http.post(toAbsoluteUrl(address), body, { headers, responseType: 'text' });
    return response.pipe(rejectWithResponseText);
  }

  postJsonContent<T>(address: string, record: object): Observable<T> {
    return this.http.post<T>(toAbsoluteUrl(address), record);
  }

  postFile<T>(address: string, parts: FormData, credential?: string): Observable<T> {
    const headers = authorizationHeader(credential);
    return this.http.post<T>(toAbsoluteUrl(address), parts, { headers });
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
   * Posts an object and returns text. If this fails, the observable throws an `HttpErrorResponse`, whose `error` has
   * the reason.
   */
  postAnyRetType(
    address: string,
    record: object,
    credential?: string,
    timeoutMs?: number,
  ): Observable<string> {
    const headers = authorizationHeader(credential);
    if (timeoutMs) {
      headers['timeout'] = String(timeoutMs);
    }
    return this.http.post(toAbsoluteUrl(address), record, { headers, responseType: 'text' });
  }
}

function toAbsoluteUrl(address: string): string {
  return new URL(address, Environment.webHost).href;
}

/**
 * Replaces an error with the text of the response. Callers recognise a missing file of a club's website by this text.
 */
function rejectWithResponseText<T>(response: Observable<T>): Observable<T> {
  return response.pipe(
    catchError((failure: HttpErrorResponse) => {
      const responseText = typeof failure.error === 'string' ? failure.error : failure.message;
      return throwError(() => responseText);
    }),
  );
}
