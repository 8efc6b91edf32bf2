/** Reads a local text file of the page, such as translations. `fetch` doesn't support local files. */
export function httpGetter(address: string): Promise<string> {
  return new Promise((resolve, reject) => {
    const fail = () => reject(new Error(`"${address}" could not be read (status ${request.status})`));
    const request = new XMLHttpRequest();
    request.onload = () => {
      // The status of local files is 0.
      if (request.status === 0 || request.status === 200) resolve(request.responseText);
      else fail();
    };
    request.onerror = fail;
    request.open("GET", address);
    request.send();
  });
}
