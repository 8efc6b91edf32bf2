/** Stands for the name of who is not known. */
export const unknownName = "noNameUser";
