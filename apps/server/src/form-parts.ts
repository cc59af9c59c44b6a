import { Refusal } from './handlers';

/** The fields and files of a form that brings some. Its first line is what stands between them. */
export async function partsOf(body: Buffer): Promise<FormData> {
  const boundary = body.subarray(2, body.indexOf('\r\n')).toString();
  try {
    const headers = { 'content-type': `multipart/form-data; boundary=${boundary}` };
    return await new Response(new Uint8Array(body), { headers }).formData();
  } catch {
    throw new Refusal('This form can’t be read');
  }
}
