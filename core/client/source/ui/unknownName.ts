/** The server's placeholder for users whose name it doesn't know. */
export const unknownName = "noNameUser";

/** For lists in which users without a name appear, too. */
export const nameOrNumber = (name: string, uin: number): string =>
  name && name !== unknownName ? name : `UIN: ${uin}`;
