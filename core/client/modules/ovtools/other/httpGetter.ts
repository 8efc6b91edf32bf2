/**
 * Reads a text file that lies beside the page, such as a table of texts. The page comes from local files, which `fetch`
 * refuses.
 */
export function httpGetter(address: string): Promise<string> {
  return new Promise((resolve, reject) => {
    const fail = () => reject(new Error(`"${address}" could not be read (status ${request.status})`));
    const request = new XMLHttpRequest();
    request.onload = () => {
      // A local file that was read has the status 0.
      if (request.status === 0 || request.status === 200) resolve(request.responseText);
      else fail();
    };
    request.onerror = fail;
    request.open("GET", address);
    request.send();
  });
}
