/**
 * The whole utility object of the page, with the members that draw something. The login screen and tests without a page
 * do with members.ts.
 */
import "./members.ts";
import "./ovServiceChat.ts";
import "./pageTools.ts";
