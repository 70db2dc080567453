import { showRemarks } from "../../common/remarks";
import { api, asFields } from "../api";
import { errors } from "../errors";

/** Runs a test that answers at once, and shows how it went. Its failure is a key, or the words of a driver. */
export async function runQuickTest(name: string, values: object, good: string, what = "The test") {
    const { success, error } = await api.post<{ success: boolean; error: string }>(name, asFields(values));
    const failure = error in errors ? api.problemOf(error).message : error;
    showRemarks([success ? good : failure], `${what} ${success ? "succeeded" : "failed"}`);
}
