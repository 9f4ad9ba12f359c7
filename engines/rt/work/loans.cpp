/*
 * Keeps account of the bundles that are out and of the blocks brought back for each. A loan ends
 * when its blocks are whole, when its server is called in or sends a block that does not fit, or
 * when takeOverdue hands it over. Bundles that failed wait in a queue for takeUnfinished. Nothing
 * here locks, so calls must not overlap.
 */
#include "engines/rt/work/loans.h"

namespace KUtils {

void Loans::lend(uint32_t server, Bundle bundle) {
    const uint64_t positions = bundle.header.skipped + bundle.header.positions;
    loans.push_back({server, std::move(bundle), positions});
}

std::vector<ResultBlock> Loans::takeBack(uint32_t server, ResultBlock block) {
    const auto loan = std::ranges::find_if(loans, [&](const Loan& one) {
        return one.server == server && one.bundle.getTicket() == block.header.ticket;
    });
    if (loan == loans.end()) return {};
    // The cap at missing + 1 keeps a huge skipped count from wrapping the sum, yet leaves it too
    // large to fit. With 100 missing, 30 skipped and 20 samples bring 50; a last block must then
    // bring exactly the other 50.
    const uint64_t brought = std::min(block.header.skipped, loan->missing + 1) + block.samples.size();
    const bool isLast = block.header.isLast;
    const bool fits = brought > 0 && (isLast ? brought == loan->missing : brought < loan->missing);
    loan->missing -= brought;
    loan->blocks.push_back(std::move(block));
    if (fits && !isLast) return {};

    std::vector<ResultBlock> whole;
    if (fits)
        whole = std::move(loan->blocks);
    else
        unfinished.push_back(std::move(loan->bundle));
    loans.erase(loan);
    return whole;
}

void Loans::callIn(uint32_t server) {
    for (Loan& loan : loans)
        if (loan.server == server) unfinished.push_back(std::move(loan.bundle));
    loans.remove_if([&](const Loan& loan) { return loan.server == server; });
}

std::optional<Bundle> Loans::takeUnfinished() {
    if (unfinished.empty()) return {};
    Bundle bundle = std::move(unfinished.front());
    unfinished.pop_front();
    return bundle;
}

std::optional<Loans::Loan> Loans::takeOverdue(std::chrono::steady_clock::duration age) {
    // lend appends with the current time, so if the front is too young, all are.
    if (loans.empty() || std::chrono::steady_clock::now() - loans.front().start < age) return {};
    Loan loan = std::move(loans.front());
    loans.pop_front();
    return loan;
}

void Loans::clear() {
    loans.clear();
    unfinished.clear();
}

} // namespace KUtils
