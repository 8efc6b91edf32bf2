/** Stands for the name of who is not known. */
export const unknownName = "noNameUser";

/** For lists that somebody without a name is in, too. */
export const nameOrNumber = (name: string, uin: number): string =>
  name && name !== unknownName ? name : `UIN: ${uin}`;
